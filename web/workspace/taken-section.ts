import { removeUrlParameter, urlParameter } from '../lib/page-url.ts'
import type { WorkspaceSection } from './navigation.ts'

const WORKSPACE_SECTIONS: WorkspaceSection[] = ['mail', 'contacts', 'calendar', 'files']

let taken: WorkspaceSection | undefined

/** Takes the section that the page address asks for out of it, so that a reload does not ask again. */
export function takeSectionFromUrl(): void {
  const wanted = urlParameter('section')
  taken = WORKSPACE_SECTIONS.find((section) => section === wanted)
  removeUrlParameter('section')
}

export function takenSection(): WorkspaceSection | undefined {
  return taken
}

/** It is for the first workspace only. */
export function forgetTakenSection(): void {
  taken = undefined
}
