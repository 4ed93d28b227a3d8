import { removeUrlParameter, urlParameter } from '../lib/page-url.ts'
import type { WorkspaceSection } from './navigation.ts'

const WORKSPACE_SECTIONS: WorkspaceSection[] = ['mail', 'contacts', 'calendar', 'files']

let taken: WorkspaceSection | undefined

/** Reads the section from the page's URL and removes it there, so that reloading the page doesn't select it again. */
export function takeSectionFromUrl(): void {
  const wanted = urlParameter('section')
  taken = WORKSPACE_SECTIONS.find((section) => section === wanted)
  removeUrlParameter('section')
}

export function takenSection(): WorkspaceSection | undefined {
  return taken
}

/** Called once the first workspace has used it. */
export function forgetTakenSection(): void {
  taken = undefined
}
