import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'

/** Which parts of the folder list are collapsed. */
export interface MailboxNavigationState {
  foldersHidden: boolean
  labelsHidden: boolean
  /** The ids of folders whose subfolders are hidden. */
  collapsed: string[]
}

const KEY = 'tavro.mailbox-navigation.v1'
const MAX_ACCOUNTS = 48
const MAX_COLLAPSED = 1000
const MAX_ID_LENGTH = 2048

export function readMailboxNavigation(scope: string): MailboxNavigationState {
  const saved = readStoredObject(KEY)[scope]
  if (!isObject(saved) || !Array.isArray(saved.collapsed))
    return { foldersHidden: false, labelsHidden: false, collapsed: [] }
  return {
    foldersHidden: saved.foldersHidden === true,
    labelsHidden: saved.labelsHidden === true,
    collapsed: saved.collapsed.filter((id) => isNonEmptyString(id, MAX_ID_LENGTH)).slice(0, MAX_COLLAPSED),
  }
}

/** Stores the state of an account. The last one in the list is the most recent, and the oldest are removed. */
export function saveMailboxNavigation(scope: string, state: MailboxNavigationState): void {
  const others = Object.entries(readStoredObject(KEY)).filter(([other]) => other !== scope)
  const entries = [...others.slice(1 - MAX_ACCOUNTS), [scope, state] as const]
  // If the browser can't store it, the state is kept until the page is closed.
  writeStored(KEY, JSON.stringify(Object.fromEntries(entries)))
}
