/*
 * Shows who is signed in, next to the buttons for notifications and settings. The name is chosen
 * from the sender identities, the user's contact and the account, in that order, and the initials
 * are derived from it when there is no photo. The contact is looked up with a delay, so name and
 * photo can change after the first render.
 */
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

const IDLE_DELAY_MS = 4000

/** The signed-in user, at the bottom of the navigation column. */
export function AccountFooter({ onAccount }: { onAccount?: () => void }) {
  const source = useSource()
  const { username } = source
  const { notify } = useWorkspace().notices
  // Hooks can't be called conditionally, so the wait is expressed through the argument: the
  // username is passed only once `useIdle` returns true.
  const { contact, photo } = usePerson(useIdle() ? username : '')
  const name = displayName(source, useWritingOptions(), contact?.name)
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
        {!isSameText(name, username) && <small title={username}>{username}</small>}
      </button>
      {useNarrow() && <NotificationsButton />}
      <SettingsButton />
    </div>
  )
}

/** Becomes true after a delay, so that the search for the user's contact doesn't slow down the loading of mail. */
function useIdle(): boolean {
  const { clock } = useWorkspace().environment
  const [isIdle, setIdle] = useState(false)
  // Returns the result of `after`, which React then uses as the cleanup of this effect.
  useEffect(() => clock.after(IDLE_DELAY_MS, () => setIdle(true)), [clock])
  return isIdle
}

function initialsOf(name: string): string {
  // An email address counts as one word and gives one letter. "Anna Maria Berg" gives "AM",
  // because only the first two words are used.
  const words = name.includes('@') ? [name] : name.split(/\s+/).filter(Boolean)
  // `Array.from` splits by code points, so an emoji or another character outside the basic plane
  // isn't cut in half.
  const letters = words.slice(0, 2).map((word) => Array.from(word)[0] ?? '')
  return letters.join('').toUpperCase() || '?'
}

/** Returns the name of the user's sender identity. Falls back to the contact's, then to the account's name. */
function displayName({ username, accountName }: MailSource, writingOptions?: WritingOptions, contactName = ''): string {
  const identities = writingOptions?.identities ?? []
  // Prefers the identity with the address that the user signs in with, whatever its case, over the
  // first one.
  const identity = identities.find(({ email }) => isSameText(email, username)) ?? identities[0]
  // `||` instead of `??`, so that a name that is empty or consists of spaces is skipped as well.
  return identity?.name.trim() || contactName.trim() || accountName
}

function isSameText(one: string, other: string): boolean {
  return one.toLowerCase() === other.toLowerCase()
}
