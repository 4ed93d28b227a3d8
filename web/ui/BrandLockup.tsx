/*
 * Renders the logo in the variant that the context provides, or in the standard one without a
 * provider. The variant selects both the arrangement of the parts and the classes that style them,
 * so the two functions have to agree on its ranges. The outer element carries the accessible name
 * for all variants, which is why the images inside have empty alternative texts.
 */
import { createContext, useContext } from 'react'
import './brand-lockup.css'

/** The variant of the logo that is being previewed in the studies. 0 is the standard one. */
export const BrandConceptContext = createContext(0)

/**
 * Variants 0 and 2 are absent on purpose of the lookup: they get the plain arrangement at the end
 * of `Arrangement`.
 */
const TEXTS: Record<number, { kicker: string; name: string; endorsement: string }> = {
  1: { kicker: 'CORVANE WORKS', name: 'TAVRO', endorsement: 'BY CORVANE WORKS' },
  3: { kicker: 'MAIL CLIENT', name: 'TAVRO', endorsement: 'CORVANE WORKS' },
  4: { kicker: 'CORVANE WORKS', name: 'tavro', endorsement: 'Corvane Works' },
  5: { kicker: 'CORVANE WORKS', name: 'Tavro', endorsement: 'Corvane Works' },
}

/**
 * This number and all higher ones share one arrangement and differ in their class.
 */
const FIRST_REFINEMENT = 6
/**
 * The refinement that shows the name without the mark.
 */
const WORDMARK = 8

export function BrandLockup() {
  const variant = useContext(BrandConceptContext)
  return (
    <div role="img" aria-label="Tavro by Corvane Works" className={classOf(variant)}>
      <Arrangement variant={variant} />
    </div>
  )
}

function Arrangement({ variant }: { variant: number }) {
  const mark = <img className="brand-mark" src="./brand/tavro-mark.svg" alt="" width={38} height={35} />
  // Undefined for variants without an entry, despite the declared type.
  const text = TEXTS[variant]
  if (text) {
    return (
      <>
        {mark}
        <span className="brand-type">
          <span className="brand-kicker">{text.kicker}</span>
          <strong>{text.name}</strong>
          <small>{text.endorsement}</small>
          <img className="brand-maker" src="./brand/corvane-works-white.png" alt="" width={32} height={20} />
        </span>
      </>
    )
  }
  if (variant >= FIRST_REFINEMENT) {
    return (
      <>
        <span className="brand-line">
          {variant !== WORDMARK && mark}
          <strong>Tavro</strong>
        </span>
        <small>by Corvane Works</small>
      </>
    )
  }
  return (
    <>
      <strong>Tavro</strong>
      <small>by Corvane Works</small>
      {mark}
    </>
  )
}

function classOf(variant: number): string {
  if (variant === 0) return 'brand-lockup'
  if (variant >= FIRST_REFINEMENT) return `brand-concept brand-refinement brand-refinement-${variant}`
  // Variant 2 keeps the standard class as well, so it builds on the regular styles: "brand-lockup
  // brand-concept brand-concept-2".
  return `${variant === 2 ? 'brand-lockup ' : ''}brand-concept brand-concept-${variant}`
}
