import type { IdentityCreateAction, IdentitySaveAction } from '../../shared/mail/identities.ts'
import type { MailAddress, SenderIdentity } from '../../shared/mail/mail.ts'
import type { Account } from '../workspace/account.ts'
import type { Workspace } from '../workspace/workspace.ts'

const BUSY = 'Sender settings are unavailable while another change is in progress.'
const OTHER = 'The server returned different sender settings. Reload to review them.'
const SENDERS = 'senders'

/** Gives the sender as the server confirmed it. */
export async function createSender(workspace: Workspace, action: IdentityCreateAction): Promise<SenderIdentity> {
  const { account, notices } = workspace
  const { createIdentity } = account.state.source
  if (!createIdentity || !mayEdit(workspace)) throw new Error(BUSY)
  return workspace.change(SENDERS, async () => {
    const { id, unchanged } = await createIdentity(action)
    const identity = await storedSender(account, id)
    if (identity?.email !== action.email || identity.name !== action.name.trim()) throw new Error(OTHER)
    notices.notify(unchanged ? 'Existing sender selected.' : 'Sender added.', 'nav')
    return identity
  })
}

/** The settings are read again, so that the dialog shows what the server keeps, not what it was sent. */
export async function saveSender(workspace: Workspace, action: IdentitySaveAction): Promise<SenderIdentity> {
  const { account, notices } = workspace
  const { saveIdentity } = account.state.source
  if (!saveIdentity || !mayEdit(workspace)) throw new Error(BUSY)
  return workspace.change(SENDERS, async () => {
    await saveIdentity(action)
    const identity = await storedSender(account, action.id)
    const { name, textSignature, htmlSignature, replyTo, bcc } = action
    if (identity?.name !== name.trim() || (identity.textSignature ?? '') !== withLineFeeds(textSignature))
      throw new Error(OTHER)
    if (htmlSignature !== undefined && (identity.htmlSignature ?? '') !== withLineFeeds(htmlSignature))
      throw new Error('The server returned a different formatted signature. Reload to review it.')
    if (!sameAddresses(replyTo, identity.replyTo) || !sameAddresses(bcc, identity.bcc))
      throw new Error('The server returned different sender addresses. Reload to review them.')
    notices.notify('Sender settings saved.', 'nav')
    return identity
  })
}

function mayEdit({ account, changes }: Workspace): boolean {
  return account.state.writingOptions?.identityEditingEnabled === true && !changes.isBusy(SENDERS)
}

async function storedSender(account: Account, id: string): Promise<SenderIdentity | undefined> {
  const { identities } = await account.refreshWritingOptions()
  return identities.find((identity) => identity.id === id)
}

function withLineFeeds(text: string): string {
  return text.replaceAll('\r\n', '\n')
}

/** A list that was not given was not changed. */
function sameAddresses(given: MailAddress[] | null | undefined, stored: MailAddress[] | null): boolean {
  return given === undefined || addressText(given) === addressText(stored)
}

function addressText(addresses: MailAddress[] | null): string {
  return JSON.stringify((addresses ?? []).map(({ name, email }) => [name || '', email]))
}
