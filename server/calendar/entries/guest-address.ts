import { type JsonObject, object } from '../../../shared/lib/json.ts'

/** A calendar address in the one form in which addresses are compared. */
export function address(value: unknown): string {
  return typeof value === 'string' ? value.replace(/^mailto:/i, '').toLowerCase() : ''
}

export function participantAddress({ calendarAddress, sendTo, email }: JsonObject): string {
  return address(calendarAddress) || address(object(sendTo) ? sendTo.imip : undefined) || address(email)
}
