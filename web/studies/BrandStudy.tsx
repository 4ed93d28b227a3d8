import { useLayoutEffect, useState } from 'react'
import { urlParameter } from '../lib/page-url.ts'
import { createSampleSource } from '../mail/sample/sample-source.ts'
import { WorkspaceShell } from '../shell/WorkspaceShell.tsx'
import { BrandConceptContext } from '../ui/BrandLockup.tsx'
import { nameInAddress } from './address.ts'
import './review-bar.css'
import './brand-study.css'

const BRAND_STUDY_OPTIONS = ['Dispatch', 'Signature', 'Instrument', 'Relay', 'House']
const BRAND_REFINEMENT_OPTIONS = ['Unified', 'Trailing', 'Wordmark', 'Endorsed']
const PHONE = 760

/** The lockup at the head of the page in other arrangements. */
export default function BrandStudy() {
  const refining = urlParameter('round') === '2'
  const options = refining ? BRAND_REFINEMENT_OPTIONS : BRAND_STUDY_OPTIONS
  const [option, setOption] = useState(() => startingOption(urlParameter('option'), options.length))
  const [refined, setRefined] = useState(true)
  const [source] = useState(createSampleSource)
  useLayoutEffect(() => {
    document.body.classList.add('brand-study')
    return () => document.body.classList.remove('brand-study', 'type-original')
  }, [])
  useLayoutEffect(() => {
    document.body.classList.toggle('type-original', !refined)
  }, [refined])
  useLayoutEffect(() => {
    nameInAddress('option', option)
    return showLockup()
  }, [option])
  return (
    <div className="review">
      <nav className="review-bar" aria-label="Brand directions">
        <strong>{refining ? 'BRAND REFINEMENT' : 'BRAND STUDY'}</strong>
        <div className="review-choice">
          {options.map((name, index) => (
            <button key={name} type="button" aria-pressed={index + 1 === option} onClick={() => setOption(index + 1)}>
              <b>{index + 1}</b> {name}
            </button>
          ))}
        </div>
        <button type="button" aria-pressed={refined} onClick={() => setRefined(!refined)}>
          Type: {refined ? 'Refined' : 'Original'}
        </button>
      </nav>
      <div className="review-page">
        <BrandConceptContext value={refining ? option + BRAND_STUDY_OPTIONS.length : option}>
          <WorkspaceShell source={source} />
        </BrandConceptContext>
      </div>
    </div>
  )
}

function startingOption(value: string | null, most: number): number {
  return Math.max(1, Math.min(most, Math.floor(Number(value) || 1)))
}

/** On a phone the lockup lies in the sidebar, whose button is still on its way at the start. */
function showLockup(): () => void {
  const show = () => {
    const button = document.querySelector<HTMLElement>('[aria-label="Show folders"]')
    if (!button) return
    observer.disconnect()
    if (window.innerWidth <= PHONE && !document.body.classList.contains('show-sidebar')) button.click()
  }
  const observer = new MutationObserver(show)
  observer.observe(document.body, { subtree: true, childList: true })
  show()
  return () => observer.disconnect()
}
