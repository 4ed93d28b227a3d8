import { useOpenSettings } from '../ui/open-settings.ts'
import { useSource } from './use-workspace.ts'
import '../ui/sidebar-note.css'

interface OtherAccountNoteProps {
  section: 'calendar' | 'contacts' | 'files'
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
  const openSettings = useOpenSettings()
  const { accounts = [], primaryAccountId } = mail[section] ?? {}
  const account = accounts.find(({ id }) => id === accountId)
  const ownAccount = accounts.find(({ id }) => id === primaryAccountId)
  if (!account || !ownAccount) return null
  const isOwn = account === ownAccount
  const mailboxes = mail.mode === 'live' ? (mail.unified?.sources ?? []) : []
  const hasOtherMailbox = mailboxes.some(
    (other) => other.username !== mail.username && (other[section]?.accounts.length ?? 0) > 0,
  )
  if (isOwn && !hasOtherMailbox) return null
  return (
    <p className="sidebar-note">
      Only {CONTENTS[section]} of {account.name} are shown.{' '}
      {isOwn ? (
        <button type="button" className="link" onClick={() => openSettings?.('account')}>
          Show mailboxes
        </button>
      ) : (
        <button type="button" className="link" onClick={() => onShowOwn(ownAccount.id)}>
          Show mine
        </button>
      )}
    </p>
  )
}
