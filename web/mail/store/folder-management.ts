import { text } from '../../../shared/lib/json.ts'
import type { MailboxActionResult } from '../../../shared/mail/organising.ts'
import type { DraftScope } from '../../api/draft-scope.ts'
import type { FolderAction, MailFolder } from '../../api/source.ts'
import { runAlone } from './changes.ts'
import type { StoreCore } from './core.ts'
import { refreshMailboxes } from './loading.ts'
import { allowsChanges } from './rights.ts'

const DONE = { create: 'Folder created.', update: 'Folder updated.', delete: 'Folder deleted.' }

export function mailboxManagementEnabled(core: StoreCore): boolean {
  const { source } = core
  if (!source.manageMailbox || !allowsChanges(core)) return false
  const unified = source.mode === 'live' ? source.unified : undefined
  return !unified || unified.folderAccounts().some(({ canManage }) => canManage)
}

/** Gives the id of the new label. In the combined inbox it belongs to the account that `originKey` names. */
export async function createLabel(core: StoreCore, name: string, originKey?: DraftScope): Promise<string> {
  if (!mailboxManagementEnabled(core) || core.busy)
    throw new Error('Label creation is unavailable while another change is in progress.')
  const label = name.trim().normalize('NFC')
  if (!text(label, 255) || /\p{Cc}/u.test(label)) throw new Error('Enter a label name of 1 to 255 characters.')
  const known = core.source.mode === 'demo' ? sampleLabel(core, label) : undefined
  if (known) return known.id
  return runAlone(core, async () => {
    const action: FolderAction = { kind: 'create', name: label, parentId: null }
    const result = await manage(core, { ...action, ...accountOfLabel(core, originKey) })
    if (!result?.id) throw new Error('The label could not be confirmed. Retry to check it before creating another.')
    return result.id
  })
}

export async function manageMailbox(core: StoreCore, action: FolderAction): Promise<void> {
  if (!mailboxManagementEnabled(core) || core.busy)
    throw new Error('Folder management is unavailable while another change is in progress.')
  await runAlone<unknown>(core, () => (action.kind === 'create' ? createFolder(core, action) : manage(core, action)))
  core.workspace.notices.notify(DONE[action.kind], 'nav')
}

/** A folder that is there already was made by this user only when an earlier try got no answer. */
async function createFolder(core: StoreCore, action: FolderAction): Promise<void> {
  const wanted = JSON.stringify(action)
  const again = core.unansweredFolder === wanted
  core.unansweredFolder = wanted
  const result = await manage(core, action)
  core.unansweredFolder = ''
  if (result?.unchanged && !again) throw new Error('A folder with this name already exists in that location.')
}

/** A mail server finds a label that is there already by itself. */
function sampleLabel({ state }: StoreCore, name: string): MailFolder | undefined {
  const wanted = name.toLocaleLowerCase()
  const labels = state.mailboxes.filter(({ role, parentId, virtual }) => !role && !parentId && !virtual)
  return labels.find((label) => label.name.toLocaleLowerCase() === wanted)
}

function accountOfLabel(core: StoreCore, wanted: DraftScope | undefined): { originKey?: DraftScope } {
  const unified = core.source.mode === 'live' ? core.source.unified : undefined
  if (!unified) return {}
  const originKey = wanted ?? core.opened?.origin?.key
  if (!unified.folderAccounts().some(({ key, canManage }) => key === originKey && canManage))
    throw new Error('This message account does not permit creating labels.')
  return { originKey }
}

async function manage(core: StoreCore, action: FolderAction): Promise<MailboxActionResult | undefined> {
  const result = await core.source.manageMailbox?.(action)
  // Not read again, the folders are old, but the change is made.
  await refreshMailboxes(core)
  return result
}
