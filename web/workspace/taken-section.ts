import { removeUrlParameter, urlParameter } from '../lib/page-url.ts'
import type { WorkspaceSection } from './navigation.ts'

const WORKSPACE_SECTIONS: WorkspaceSection[] = ['mail', 'contacts', 'calendar', 'files']

let sectionFromUrl: WorkspaceSection | undefined

/** Reads the section from the page's URL and removes it there, so that reloading the page doesn't select it again. */
export function takeSectionFromUrl(): void {
  const name = urlParameter('section')
  sectionFromUrl = WORKSPACE_SECTIONS.find((section) => section === name)
  removeUrlParameter('section')
}

export function takenSection(): WorkspaceSection | undefined {
  return sectionFromUrl
}

/** Called when the first workspace has been created with it. */
export function forgetTakenSection(): void {
  sectionFromUrl = undefined
}
