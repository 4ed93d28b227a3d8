/*
 * Shows the mail workspace with sample data below a bar that switches between numbered logo
 * versions and between two kinds of typography. The `round` parameter selects the list of
 * versions, and the chosen number is written back to the address so that a reload keeps it. The
 * number reaches the logo through `BrandConceptContext`, while the typography is switched by a
 * class on the body. On narrow screens each change of version also opens the sidebar.
 */
import { useLayoutEffect, useState } from 'react'
import { urlParameter } from '../lib/page-url.ts'
import { createSampleSource } from '../mail/sample/sample-source.ts'
import { WorkspaceShell } from '../shell/WorkspaceShell.tsx'
import { BrandConceptContext } from '../ui/BrandLockup.tsx'
import { setUrlParameter } from './url-parameter.ts'
import './review-bar.css'
import './brand-study.css'

/**
 * The position in the list, counted from 1, is the number in the address. The length of this list
 * also offsets the refinements, so adding or removing a name changes their numbers too.
 */
const BRAND_STUDY_OPTIONS = ['Dispatch', 'Signature', 'Instrument', 'Relay', 'House']
const BRAND_REFINEMENT_OPTIONS = ['Unified', 'Trailing', 'Wordmark', 'Endorsed']
const PHONE_MAX_WIDTH = 760

/** Compares alternative versions of the logo and the typography. */
export default function BrandStudy() {
  const isRefinement = urlParameter('round') === '2'
  const options = isRefinement ? BRAND_REFINEMENT_OPTIONS : BRAND_STUDY_OPTIONS
  const [option, setOption] = useState(() => initialOption(urlParameter('option'), options.length))
  const [isRefined, setRefined] = useState(true)
  // The function is passed and not called, so React creates one source at the start and keeps it
  // when the version changes.
  const [source] = useState(createSampleSource)
  useLayoutEffect(() => {
    document.body.classList.add('brand-study')
    // Also removes `type-original`, because the effect below has no cleanup of its own.
    return () => document.body.classList.remove('brand-study', 'type-original')
  }, [])
  useLayoutEffect(() => {
    document.body.classList.toggle('type-original', !isRefined)
  }, [isRefined])
  useLayoutEffect(() => {
    setUrlParameter('option', option)
    return openSidebarOnPhones()
  }, [option])
  // Refinements are numbered after the study's versions, so that the context never gives two
  // designs the same number. For example, Trailing is option 2 in the second round and becomes 2 +
  // 5 = 7.
  return (
    <div className="review">
      <nav className="review-bar" aria-label="Brand directions">
        <strong>{isRefinement ? 'BRAND REFINEMENT' : 'BRAND STUDY'}</strong>
        <div className="review-choice">
          {options.map((name, index) => (
            <button key={name} type="button" aria-pressed={index + 1 === option} onClick={() => setOption(index + 1)}>
              <b>{index + 1}</b> {name}
            </button>
          ))}
        </div>
        <button type="button" aria-pressed={isRefined} onClick={() => setRefined(!isRefined)}>
          Type: {isRefined ? 'Refined' : 'Original'}
        </button>
      </nav>
      <div className="review-page">
        <BrandConceptContext value={isRefinement ? option + BRAND_STUDY_OPTIONS.length : option}>
          <WorkspaceShell source={source} />
        </BrandConceptContext>
      </div>
    </div>
  )
}

/**
 * Keeps the number within the list. A missing parameter or text that is not a number gives 1,
 * `2.7` gives 2, `-3` gives 1, and `9` with five options gives 5.
 */
function initialOption(value: string | null, max: number): number {
  return Math.max(1, Math.min(max, Math.floor(Number(value) || 1)))
}

/** Opens the sidebar on phones, because it contains the logo. Its button appears only after the first render. */
function openSidebarOnPhones(): () => void {
  const openSidebar = () => {
    const button = document.querySelector<HTMLElement>('[aria-label="Show folders"]')
    if (!button) return
    // Stops watching before the click, so that the changes caused by the click cannot trigger
    // another one. It also stops on wide screens, where nothing is clicked.
    observer.disconnect()
    if (window.innerWidth <= PHONE_MAX_WIDTH && !document.body.classList.contains('show-sidebar')) button.click()
  }
  const observer = new MutationObserver(openSidebar)
  observer.observe(document.body, { subtree: true, childList: true })
  // Covers the case that the button already exists, when no further change might arrive. It has to
  // come after the observer is created, because `openSidebar` uses it.
  openSidebar()
  return () => observer.disconnect()
}
