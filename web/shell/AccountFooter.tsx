import { useEffect, useState } from 'react'
import type { WritingOptions } from '../../shared/mail/mail.ts'
import type { MailSource } from '../api/source.ts'
import { Avatar } from '../ui/Avatar.tsx'
import { usePerson } from '../workspace/use-person.ts'
import { useSource, useWorkspace, useWritingOptions } from '../workspace/use-workspace.ts'
import { NotificationsButton } from './NotificationsButton.tsx'
import { SettingsButton } from './SettingsButton.tsx'
import { useNarrow } from './use-narrow.ts'
import './account-footer.css'

const IDLE_AFTER = 4000

/** Whose mail this is, at the foot of the navigation column. */
export function AccountFooter({ onAccount }: { onAccount?: () => void }) {
  const source = useSource()
  const { username } = source
  const { notify } = useWorkspace().notices
  const { contact, photo } = usePerson(useIdle() ? username : '')
  const name = ownName(source, useWritingOptions(), contact?.name)
  return (
    <div className="wb-account">
      <button
        type="button"
        className="wb-account-control"
        onClick={onAccount ?? (() => notify('Personal sample mailbox.'))}
      >
        <span className="account-action-label">Manage account:</span>
        <Avatar name={name} className="self">
          {photo ? <img src={photo} alt="" /> : initialsOf(name)}
        </Avatar>
        <strong title={name}>{name}</strong>
        {!sameText(name, username) && <small title={username}>{username}</small>}
      </button>
      {useNarrow() && <NotificationsButton />}
      <SettingsButton />
    </div>
  )
}

/** The contacts are not looked through while the mail itself is on its way. */
function useIdle(): boolean {
  const { clock } = useWorkspace().environment
  const [idle, setIdle] = useState(false)
  useEffect(() => clock.after(IDLE_AFTER, () => setIdle(true)), [clock])
  return idle
}

function initialsOf(name: string): string {
  const words = name.includes('@') ? [name] : name.split(/\s+/).filter(Boolean)
  const letters = words.slice(0, 2).map((word) => Array.from(word)[0] ?? '')
  return letters.join('').toUpperCase() || '?'
}

/** The name under which the user writes, else the account's. */
function ownName({ username, accountName }: MailSource, writingOptions?: WritingOptions, contactName = ''): string {
  const identities = writingOptions?.identities ?? []
  const own = identities.find(({ email }) => sameText(email, username)) ?? identities[0]
  return own?.name.trim() || contactName.trim() || accountName
}

function sameText(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase()
}
