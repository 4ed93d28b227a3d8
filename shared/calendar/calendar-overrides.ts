import { type JsonObject, object } from '../lib/json.ts'
import { unescapePointer } from '../lib/json-pointer.ts'

/**
 * The exceptions of a series (RFC 8984): for each date a patch, whose keys are JSON pointers into the series and whose
 * null removes what a pointer names. Names are plain keys here, "__proto__" too.
 */
export type OverridePatch = JsonObject

const MOST_STEPS = 50

/**
 * One date of a series: the series with that date's patch applied. It shares with both all that the patch leaves whole,
 * as a series can have thousands of dates and weigh half a megabyte.
 */
export function applyOverride(base: JsonObject, patch?: OverridePatch | null): JsonObject {
  const result = { ...base }
  const copied = new Set([result])
  const inner = (parent: JsonObject, step: string): JsonObject => {
    const found = Object.hasOwn(parent, step) ? parent[step] : undefined
    if (object(found) && copied.has(found)) return found
    const copy = object(found) ? { ...found } : {}
    copied.add(copy)
    setMember(parent, step, copy)
    return copy
  }
  for (const [pointer, value] of Object.entries(patch ?? {})) {
    const steps = stepsOf(pointer)
    if (steps.length > MOST_STEPS) throw new Error('Override nesting is too deep')
    const last = steps.pop()!
    const parent = steps.reduce(inner, result)
    if (value === null) delete parent[last]
    else setMember(parent, last, value)
  }
  return result
}

/** A patch in which whole members are written anew; what it said of their insides goes. */
export function mergeOverride(previous: OverridePatch | null | undefined, fields: JsonObject): OverridePatch {
  const kept = Object.entries(previous ?? {}).filter(([pointer]) => !Object.hasOwn(fields, rootOf(pointer)))
  return { ...Object.fromEntries(kept), ...fields }
}

/** A series in which one date says nothing of its reminders, to compare the rest. */
export function withoutOccurrenceReminders(event: JsonObject, recurrenceId: string): JsonObject {
  const overrides = Object.entries(overridesOf(event)).map(([key, patch]) => {
    if (key !== recurrenceId || !object(patch)) return [key, patch]
    const rest = Object.entries(patch).filter(([pointer]) => !['alerts', 'useDefaultAlerts'].includes(rootOf(pointer)))
    return [key, Object.fromEntries(rest)]
  })
  return { ...event, recurrenceOverrides: Object.fromEntries(overrides) }
}

export function overridesOf({ recurrenceOverrides }: JsonObject): Record<string, OverridePatch> {
  return object(recurrenceOverrides) ? (recurrenceOverrides as Record<string, OverridePatch>) : {}
}

/** The patch of one date, if it has one. */
export function overrideAt(event: JsonObject, recurrenceId: unknown): OverridePatch | undefined {
  const overrides = overridesOf(event)
  const patch = typeof recurrenceId === 'string' && Object.hasOwn(overrides, recurrenceId) && overrides[recurrenceId]
  return object(patch) ? patch : undefined
}

/** The member that a pointer leads to or into. */
export function rootOf(pointer: string): string {
  return stepsOf(pointer)[0]!
}

function stepsOf(pointer: string): string[] {
  return pointer.split('/').map(unescapePointer)
}

/** Also one that is named "__proto__". */
export function setMember(parent: JsonObject, name: string, value: unknown): void {
  Object.defineProperty(parent, name, { value, writable: true, enumerable: true, configurable: true })
}
