import { object, text } from '../../../shared/lib/json.ts'
import { readStoredObject, store } from '../../lib/browser-storage.ts'

/** Which parts of the folder list are folded. */
export interface MailboxNavigationState {
  foldersHidden: boolean
  labelsHidden: boolean
  /** The folders whose own folders are hidden. */
  collapsed: string[]
}

const KEY = 'tavro.mailbox-navigation.v1'
const MOST_SCOPES = 48
const MOST_COLLAPSED = 1000
const LONGEST_ID = 2048

export function readMailboxNavigation(scope: string): MailboxNavigationState {
  const own = readStoredObject(KEY)[scope]
  if (!object(own) || !Array.isArray(own.collapsed)) return { foldersHidden: false, labelsHidden: false, collapsed: [] }
  return {
    foldersHidden: own.foldersHidden === true,
    labelsHidden: own.labelsHidden === true,
    collapsed: own.collapsed.filter((id) => text(id, LONGEST_ID)).slice(0, MOST_COLLAPSED),
  }
}

/** The account saved last stands last; those longest unused are forgotten. */
export function saveMailboxNavigation(scope: string, state: MailboxNavigationState): void {
  const others = Object.entries(readStoredObject(KEY)).filter(([other]) => other !== scope)
  const kept = [...others.slice(1 - MOST_SCOPES), [scope, state] as const]
  // Where the browser refuses, it holds for as long as the page is open.
  store(KEY, JSON.stringify(Object.fromEntries(kept)))
}
