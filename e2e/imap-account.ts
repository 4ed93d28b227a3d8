import type { SeedAccount } from '../mailserver/seed.ts'
import { ImapClient, type ImapMessage } from './imap.ts'

/** The standard folders of the development mail server, with their special-use attributes. */
export const ROLE_FOLDERS = {
  'Deleted Items': '\\Trash',
  'Junk Mail': '\\Junk',
  Drafts: '\\Drafts',
  'Sent Items': '\\Sent',
  Archive: '\\Archive',
}

const FLAGS: Record<string, string> = {
  $seen: '\\Seen',
  $flagged: '\\Flagged',
  $answered: '\\Answered',
  $draft: '\\Draft',
}

/** Adds the other folders and the messages to an account that already has its standard folders. */
export async function fillAccount(port: number, account: SeedAccount) {
  const owner = await ImapClient.connect(port, account.login, account.password)
  for (const path of ownFolders(account)) await owner.create(path)
  const copies = [...(account.messages ?? [])].flatMap(({ mailboxes, keywords = [], source, receivedAt }) => {
    const flags = keywords.map((keyword) => FLAGS[keyword] ?? keyword)
    return mailboxes.map((mailbox) => ({ mailbox, source, flags, receivedAt }))
  })
  for (const [mailbox, mail] of Map.groupBy(copies, (copy) => copy.mailbox)) await owner.append(mailbox, mail)
  await owner.close()
}

export async function messagesIn(port: number, login: string, folder: string): Promise<ImapMessage[]> {
  const owner = await ImapClient.connect(port, login, 'any')
  const messages = await owner.fetch(folder)
  await owner.close()
  return messages
}

/** Returns the paths of the folders that aren't standard ones, after those of their parent folders. */
export function ownFolders({ mailboxes = [] }: SeedAccount): Set<string> {
  const paths = mailboxes.map(({ path }) => path).filter((path) => !(path in ROLE_FOLDERS))
  const all = paths.flatMap((path) => path.split('/').map((_, index, names) => names.slice(0, index + 1).join('/')))
  return new Set(all)
}
