/*
 * Shows an avatar for each sample guest, followed by the shared text in GUESTS_TEXT.
 */
import { Avatar } from '../../ui/Avatar.tsx'
import { GUESTS, GUESTS_TEXT } from './sample-data.ts'

export function GuestList() {
  return (
    <span className="study-guests">
      {GUESTS.map(({ id, name }) => (
        <Avatar key={id} name={name} />
      ))}
      {GUESTS_TEXT}
    </span>
  )
}
