import type { MailSource } from '../api/source.ts'
import { useOpenSettings } from '../ui/open-settings.ts'
import { useSource } from './use-workspace.ts'
import '../ui/sidebar-note.css'

type Section = 'calendar' | 'contacts' | 'files'

interface OtherAccountNoteProps {
  section: Section
  accountId: string
  onShowOwn(accountId: string): void
}

const CONTENTS = { calendar: 'calendars', contacts: 'contacts', files: 'files' }

/**
 * Shown if a section contains what somebody else shares, or that of only one of several mailboxes. "Open" in a reminder
 * or a sharing update also leads to the former. On phones, the account is only named in the sidebar, which is usually
 * closed. Without this, the user's own files, contacts or events would seem to be missing.
 */
export function OtherAccountNote({ section, accountId, onShowOwn }: OtherAccountNoteProps) {
  const mail = useSource()
  const { accounts = [], primaryAccountId } = mail[section] ?? {}
  const account = accounts.find(({ id }) => id === accountId)
  const ownAccount = accounts.find(({ id }) => id === primaryAccountId)
  if (!account || !ownAccount) return null
  const isOwn = account === ownAccount
  if (isOwn && !hasOtherMailbox(mail, section)) return null
  return (
    <p className="sidebar-note">
      Only {CONTENTS[section]} of {account.name} are shown.{' '}
      {isOwn ? (
        <ShowMailboxes />
      ) : (
        <button type="button" className="link" onClick={() => onShowOwn(ownAccount.id)}>
          Show mine
        </button>
      )}
    </p>
  )
}

/**
 * Shown in all inboxes if the selected mailbox has no calendars, contacts or files, such as one at an IMAP provider.
 * Without this, those of the other mailboxes would seem to be lost.
 */
export function OtherMailboxNote({ section }: { section: Section }) {
  if (!hasOtherMailbox(useSource(), section)) return null
  return (
    <p>
      Another of your mailboxes has {CONTENTS[section]}. <ShowMailboxes />
    </p>
  )
}

function ShowMailboxes() {
  const openSettings = useOpenSettings()
  return (
    <button type="button" className="link" onClick={() => openSettings?.('account')}>
      Show mailboxes
    </button>
  )
}

/** Whether all inboxes are open and another mailbox has this section. */
function hasOtherMailbox(mail: MailSource, section: Section): boolean {
  const mailboxes = mail.mode === 'live' ? (mail.unified?.sources ?? []) : []
  return mailboxes.some((other) => other.username !== mail.username && (other[section]?.accounts.length ?? 0) > 0)
}
