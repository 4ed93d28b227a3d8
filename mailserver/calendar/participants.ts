import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'

/** Returns the login that a calendar address belongs to. */
export const toLogin = (address: unknown) =>
  String(address)
    .toLowerCase()
    .replace(/^mailto:/, '')

export function isOrganizedBy({ organizerCalendarAddress }: JsonObject, { login }: Account): boolean {
  return toLogin(organizerCalendarAddress) === login
}

/**
 * Content without a `participants` object gives an empty list, so `findParticipant` needs no
 * check.
 */
export function participantsOf({ participants }: JsonObject): [string, JsonObject][] {
  return isObject(participants) ? (Object.entries(participants) as [string, JsonObject][]) : []
}

export function findParticipant(content: JsonObject, { login }: Account): [string, JsonObject] | undefined {
  return participantsOf(content).find(([, { calendarAddress }]) => toLogin(calendarAddress) === login)
}

export const statusOf = (content: JsonObject, user: Account) => findParticipant(content, user)?.[1].participationStatus
