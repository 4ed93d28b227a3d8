import { isObject, type JsonObject } from '../../../shared/lib/json.ts'

/** Returns a calendar address in a form in which addresses can be compared. */
export function address(value: unknown): string {
  return typeof value === 'string' ? value.replace(/^mailto:/i, '').toLowerCase() : ''
}

export function participantAddress({ calendarAddress, sendTo, email }: JsonObject): string {
  return address(calendarAddress) || address(isObject(sendTo) ? sendTo.imip : undefined) || address(email)
}
