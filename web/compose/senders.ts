/*
 * Creates and edits senders on the server, and confirms each change by reading it back. Both
 * exported functions refuse to start when editing is off or another sender change is running, and
 * then work inside `workspace.change`. After the write they reload the writing options, find the
 * sender by its id and compare it with what was asked for. The success notice therefore comes only
 * after the stored values have matched.
 */
import type { IdentityCreateAction, IdentitySaveAction } from '../../shared/mail/identities.ts'
import type { MailAddress, SenderIdentity } from '../../shared/mail/mail.ts'
import type { Account } from '../workspace/account.ts'
import type { Workspace } from '../workspace/workspace.ts'
import { matchesIdentityAddress } from './sender.ts'

const UNAVAILABLE = 'Sender settings are unavailable while another change is in progress.'
const CHANGED = 'The server returned different sender settings. Reload to review them.'
/**
 * Both changes run under this key and ask whether it is busy first, so creating and saving exclude
 * each other.
 */
const SENDERS = 'senders'

/** Creates a sender and returns it as the server has stored it. */
export async function createSender(workspace: Workspace, action: IdentityCreateAction): Promise<SenderIdentity> {
  const { account, notices } = workspace
  const { createIdentity } = account.state.source
  if (!createIdentity || !canEditSenders(workspace)) throw new Error(UNAVAILABLE)
  return workspace.change(SENDERS, async () => {
    const { id, unchanged } = await createIdentity(action)
    const identity = await loadSender(account, id)
    // The name is compared trimmed: " Ada " must come back as "Ada". A sender that is absent after
    // the reload fails here too.
    if (!matchesIdentityAddress(identity, action.email) || identity?.name !== action.name.trim())
      throw new Error(CHANGED)
    notices.notify(unchanged ? 'Existing sender selected.' : 'Sender added.', 'nav')
    return identity
  })
}

/** Saves a sender and returns it as the server has stored it, which is what the dialog then shows. */
export async function saveSender(workspace: Workspace, action: IdentitySaveAction): Promise<SenderIdentity> {
  const { account, notices } = workspace
  const { saveIdentity } = account.state.source
  if (!saveIdentity || !canEditSenders(workspace)) throw new Error(UNAVAILABLE)
  return workspace.change(SENDERS, async () => {
    await saveIdentity(action)
    const identity = await loadSender(account, action.id)
    const { name, textSignature, htmlSignature, replyTo, bcc } = action
    // An absent sender has no name and fails here as well. Line ends are unified first, so
    // "a\r\nb" matches a stored "a\nb".
    if (identity?.name !== name.trim() || (identity.textSignature ?? '') !== withLineFeeds(textSignature))
      throw new Error(CHANGED)
    // Undefined skips this check, while an empty text expects no stored HTML.
    if (htmlSignature !== undefined && (identity.htmlSignature ?? '') !== withLineFeeds(htmlSignature))
      throw new Error('The server returned a different formatted signature. Reload to review it.')
    if (!sameAddresses(replyTo, identity.replyTo) || !sameAddresses(bcc, identity.bcc))
      throw new Error('The server returned different sender addresses. Reload to review them.')
    notices.notify('Sender settings saved.', 'nav')
    return identity
  })
}

function canEditSenders({ account, changes }: Workspace): boolean {
  return account.state.writingOptions?.identityEditingEnabled === true && !changes.isBusy(SENDERS)
}

async function loadSender(account: Account, id: string): Promise<SenderIdentity | undefined> {
  const { identities } = await account.refreshWritingOptions()
  return identities.find((identity) => identity.id === id)
}

function withLineFeeds(text: string): string {
  return text.replaceAll('\r\n', '\n')
}

/** Whether the server has stored the given list. Undefined means that the list wasn't changed. */
function sameAddresses(addresses: MailAddress[] | null | undefined, stored: MailAddress[] | null): boolean {
  return addresses === undefined || addressText(addresses) === addressText(stored)
}

/**
 * Null equals an empty list, and a missing name equals an empty one. Order counts: [a, b] differs
 * from [b, a].
 */
function addressText(addresses: MailAddress[] | null): string {
  return JSON.stringify((addresses ?? []).map(({ name, email }) => [name || '', email]))
}
