/*
 * Shows an interactive workbench with sample data in one of several visual styles, chosen in a bar
 * above it. The chosen style is written to the body as `data-concept` and to the address, so the
 * style sheets can follow the first and a reload the second. The workspace and the state of the
 * study are provided above both the bar and the workbench.
 */
import { useLayoutEffect, useState } from 'react'
import { urlParameter } from '../lib/page-url.ts'
import { MailProvider } from '../mail/MailProvider.tsx'
import { useSharedWorkspace } from '../shell/use-shared-workspace.ts'
import { WorkspaceContext } from '../workspace/use-workspace.ts'
import { ConceptWorkbench } from './concept/ConceptWorkbench.tsx'
import { ConceptStudyProvider } from './concept/study-state.tsx'
import { createReviewSource } from './review-source.ts'
import { setUrlParameter } from './url-parameter.ts'
import './review-bar.css'
import './concept-study.css'

/**
 * The ids appear in the address and in `data-concept`, so renaming one affects existing addresses
 * and the styles. The first entry is the fallback.
 */
const CONCEPT_OPTIONS = [
  { id: 'lucent', name: 'Lucent', note: 'Smoked jade, floating surfaces, softer edges.' },
  { id: 'vector', name: 'Vector', note: 'Graphite, clear signals, precise controls.' },
  { id: 'ember', name: 'Ember', note: 'Warm espresso, copper details, folded corners.' },
  { id: 'aperture', name: 'Aperture', note: 'Midnight ink, cobalt focus, open space.' },
  { id: 'alloy', name: 'Alloy', note: 'Brushed slate, beveled controls, tactile depth.' },
] as const

/** Compares the workspace styles, using sections with sample data. */
export default function ConceptStudy() {
  // A missing or unknown id selects the first concept. The state holds the entry itself and not a
  // copy, which is why the buttons can compare with `===`.
  const [concept, setConcept] = useState(
    () => CONCEPT_OPTIONS.find(({ id }) => id === urlParameter('concept')) ?? CONCEPT_OPTIONS[0],
  )
  // Created once, so that switching styles does not start again with new sample data.
  const [source] = useState(createReviewSource)
  const workspace = useSharedWorkspace(source)
  useLayoutEffect(() => {
    document.body.dataset.concept = concept.id
    setUrlParameter('concept', concept.id)
    // Runs before the effect for the next concept as well as on leaving, so the attribute never
    // outlasts this page.
    return () => {
      delete document.body.dataset.concept
    }
  }, [concept])
  // No provider depends on the concept, so all of them stay mounted when it changes. An open item
  // or a changed setting can therefore be compared across the styles.
  return (
    <WorkspaceContext value={workspace}>
      <MailProvider>
        <ConceptStudyProvider>
          <div className="review">
            <header className="review-bar">
              <div className="review-title">
                <strong>Tavro / Workspace studies</strong>
                <small>Interactive mockups / sample data</small>
              </div>
              <nav className="review-choice" aria-label="Design concepts">
                {CONCEPT_OPTIONS.map((option, index) => (
                  <button
                    key={option.id}
                    type="button"
                    aria-pressed={option === concept}
                    onClick={() => setConcept(option)}
                  >
                    <span>{String(index + 1).padStart(2, '0')}</span> {option.name}
                  </button>
                ))}
              </nav>
              <p>{concept.note}</p>
            </header>
            <div className="review-page">
              <ConceptWorkbench />
            </div>
          </div>
        </ConceptStudyProvider>
      </MailProvider>
    </WorkspaceContext>
  )
}
