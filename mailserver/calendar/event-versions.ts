import { isDeepStrictEqual } from 'node:util'
import { overridesOf } from '../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../shared/lib/json.ts'

/** Returns the recurrence ids of the changed exceptions, or undefined if the series itself has changed. */
export function findChangedExceptions(before: JsonObject, after: JsonObject): string[] | undefined {
  if (!isDeepStrictEqual(withoutChangedOccurrences(before), withoutChangedOccurrences(after))) return undefined
  const previous = overridesOf(before)
  const isChanged = ([recurrenceId, patch]: [string, JsonObject]) =>
    !isDeepStrictEqual(withoutVersion(patch), withoutVersion(previous[recurrenceId] ?? {}))
  return Object.entries(overridesOf(after))
    .filter(isChanged)
    .map(([recurrenceId]) => recurrenceId)
}

/**
 * Whether a message has a lower `sequence` than the guest's event, even in one exception. Then all of it is ignored.
 */
export function isOutdated(newContent: JsonObject, existing: JsonObject): boolean {
  const isEarlier = ({ sequence }: JsonObject, { sequence: existingSequence }: JsonObject) =>
    sequence !== undefined && Number(sequence) < Number(existingSequence ?? 0)
  const existingOverrides = overridesOf(existing)
  return (
    isEarlier(newContent, existing) ||
    Object.entries(overridesOf(newContent)).some(([recurrenceId, patch]) =>
      isEarlier(patch, existingOverrides[recurrenceId] ?? {}),
    )
  )
}

const VERSIONED_MEMBERS = [
  'start',
  'duration',
  'timeZone',
  'recurrenceRule',
  'status',
  'locations',
  'participants',
  'excluded',
]

/** Whether a change increases the `sequence` of an event. A new title alone doesn't. */
export function needsNewVersion(before: JsonObject, after: JsonObject): boolean {
  const isDifferent = (one: JsonObject = {}, other: JsonObject = {}) =>
    VERSIONED_MEMBERS.some((name) => !isDeepStrictEqual(one[name] ?? null, other[name] ?? null))
  const [overridesBefore, overridesAfter] = [overridesOf(before), overridesOf(after)]
  const recurrenceIds = new Set([...Object.keys(overridesBefore), ...Object.keys(overridesAfter)])
  return (
    isDifferent(before, after) ||
    [...recurrenceIds].some(
      (recurrenceId) =>
        !overridesBefore[recurrenceId] ||
        !overridesAfter[recurrenceId] ||
        isDifferent(overridesBefore[recurrenceId], overridesAfter[recurrenceId]),
    )
  )
}

/** Returns what guests receive of an event. Stalwart doesn't send them a description that has a content type. */
export function contentForGuests(content: JsonObject): JsonObject {
  const { description, descriptionContentType: contentType, ...rest } = withoutVersion(content)
  const overrides = Object.entries(overridesOf(content)).map(([recurrenceId, patch]) => [
    recurrenceId,
    contentForGuests(patch),
  ])
  return { ...rest, ...(!contentType && { description }), recurrenceOverrides: Object.fromEntries(overrides) }
}

const withoutVersion = ({ updated: _, sequence: __, ...content }: JsonObject) => content

/** Returns a series without its changed occurrences. Excluded and added ones are part of the series. */
function withoutChangedOccurrences(content: JsonObject): JsonObject {
  const remaining = Object.entries(overridesOf(content)).filter(
    ([, patch]) => patch.excluded || Object.keys(patch).length === 0,
  )
  return { ...withoutVersion(content), recurrenceOverrides: Object.fromEntries(remaining) }
}

/** Increases the `sequence` of an event, or only that of some occurrences. */
export function withNextSequence(content: JsonObject, recurrenceIds?: string[]): JsonObject {
  const next = ({ sequence }: JsonObject) => Number(sequence ?? 0) + 1
  const overrides = Object.entries(overridesOf(content)).map(([recurrenceId, patch]) => {
    const isException = !patch.excluded && Object.keys(patch).length > 0
    return [
      recurrenceId,
      isException && (recurrenceIds?.includes(recurrenceId) ?? true) ? { ...patch, sequence: next(patch) } : patch,
    ]
  })
  return {
    ...content,
    ...(!recurrenceIds && { sequence: next(content) }),
    ...(overrides.length > 0 && { recurrenceOverrides: Object.fromEntries(overrides) }),
  }
}
