import './sidebar-note.css'

interface OtherAccountNoteProps {
  source: { accounts: readonly { id: string; name: string }[]; primaryAccountId: string | null } | undefined
  accountId: string
  /** What the account contains, such as "files". */
  contents: string
  onShowOwn(accountId: string): void
}

/**
 * Shown if a section contains what somebody else shares. "Open" in a reminder or a sharing update also leads there. On
 * phones, the account is only named in the sidebar, which is usually closed. Without this, the user's own files, contacts
 * or events would seem to be missing.
 */
export function OtherAccountNote({ source, accountId, contents, onShowOwn }: OtherAccountNoteProps) {
  const { accounts = [], primaryAccountId } = source ?? {}
  const account = accounts.find(({ id }) => id === accountId)
  const ownAccount = accounts.find(({ id }) => id === primaryAccountId)
  if (!account || !ownAccount || account === ownAccount) return null
  return (
    <p className="sidebar-note">
      Only {contents} of {account.name} are shown.{' '}
      <button type="button" className="link" onClick={() => onShowOwn(ownAccount.id)}>
        Show mine
      </button>
    </p>
  )
}
