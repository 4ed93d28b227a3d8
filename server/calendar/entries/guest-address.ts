import { isObject, type JsonObject } from '../../../shared/lib/json.ts'

/**
 * Returns a plain mail address in lower case, without "mailto:". It isn't validated. Invitations and the responses to
 * them use the stricter `calendarAddress` (`calendar-address.ts`) instead.
 */
export function address(value: unknown): string {
  return typeof value === 'string' ? value.replace(/^mailto:/i, '').toLowerCase() : ''
}

/** Returns the mail address of a participant, whichever member contains it; empty if there is none. */
export function participantAddress({ calendarAddress, sendTo, email }: JsonObject): string {
  return address(calendarAddress) || address(isObject(sendTo) ? sendTo.imip : undefined) || address(email)
}
