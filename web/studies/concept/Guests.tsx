/*
 * Renders the sample guests as a row of avatars that ends with GUESTS_LINE.
 */
import { Avatar } from '../../ui/Avatar.tsx'
import { GUESTS, GUESTS_LINE } from './sample-data.ts'

export function Guests() {
  return (
    <span className="study-guests">
      {GUESTS.map(({ id, name }) => (
        <Avatar key={id} name={name} />
      ))}
      {GUESTS_LINE}
    </span>
  )
}
