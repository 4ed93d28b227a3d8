import { isObject, type JsonObject } from '../lib/json.ts'
import { unescapePointer } from '../lib/json-pointer.ts'

/**
 * An exception: how one occurrence differs from its series (RFC 8984, section 4.3.5). The keys are JSON pointers into
 * the series, and null removes what a pointer refers to. "__proto__" is an ordinary key here.
 */
export type OverridePatch = JsonObject

const MAX_POINTER_STEPS = 50

/**
 * Returns one occurrence of a series, with its exception applied. Unchanged parts are shared with the series instead of
 * copied, since a series can have thousands of occurrences and take up half a megabyte.
 */
export function applyOverride(base: JsonObject, patch?: OverridePatch | null): JsonObject {
  const result = { ...base }
  const copied = new Set([result])
  const copyMember = (parent: JsonObject, step: string): JsonObject => {
    const member = Object.hasOwn(parent, step) ? parent[step] : undefined
    if (isObject(member) && copied.has(member)) return member
    const copy = isObject(member) ? { ...member } : {}
    copied.add(copy)
    setMember(parent, step, copy)
    return copy
  }
  for (const [pointer, value] of Object.entries(patch ?? {})) {
    const steps = stepsOf(pointer)
    if (steps.length > MAX_POINTER_STEPS) throw new Error('Override nesting is too deep')
    const last = steps.pop()!
    const parent = steps.reduce(copyMember, result)
    if (value === null) delete parent[last]
    else setMember(parent, last, value)
  }
  return result
}

/** Sets whole properties in an exception. Earlier pointers into these properties are removed. */
export function mergeOverride(previous: OverridePatch | null | undefined, fields: JsonObject): OverridePatch {
  const kept = Object.entries(previous ?? {}).filter(([pointer]) => !Object.hasOwn(fields, rootOf(pointer)))
  return { ...Object.fromEntries(kept), ...fields }
}

/** Returns a series without the separate reminders of one occurrence, to compare the rest. */
export function withoutOccurrenceReminders(event: JsonObject, recurrenceId: string): JsonObject {
  return withOverrides({ ...event, recurrenceOverrides: overridesOf(event) }, (patch, id) => {
    if (id !== recurrenceId || !isObject(patch)) return patch
    const rest = Object.entries(patch).filter(([pointer]) => !['alerts', 'useDefaultAlerts'].includes(rootOf(pointer)))
    return Object.fromEntries(rest)
  })
}

/** The entry with each of its exceptions replaced by what `change` returns. */
export function withOverrides(
  entry: JsonObject,
  change: (patch: OverridePatch, recurrenceId: string) => OverridePatch,
): JsonObject {
  const overrides = Object.entries(overridesOf(entry))
  if (overrides.length === 0) return entry
  const changed = overrides.map(([recurrenceId, patch]) => [recurrenceId, change(patch, recurrenceId)])
  return { ...entry, recurrenceOverrides: Object.fromEntries(changed) }
}

/**
 * Whether an exception changes its occurrence. Others exclude an occurrence, or add one that the rule does not
 * generate.
 */
export function isChangedDate({ excluded, ...changes }: OverridePatch): boolean {
  return excluded !== true && Object.keys(changes).length > 0
}

/** Whether an occurrence with this exception takes place. */
export function takesPlace({ excluded, status }: OverridePatch): boolean {
  return excluded !== true && status !== 'cancelled'
}

export function overridesOf({ recurrenceOverrides }: JsonObject): Record<string, OverridePatch> {
  return isObject(recurrenceOverrides) ? (recurrenceOverrides as Record<string, OverridePatch>) : {}
}

/** The exception for one occurrence, if there is one. */
export function overrideAt(event: JsonObject, recurrenceId: unknown): OverridePatch | undefined {
  const overrides = overridesOf(event)
  const patch = typeof recurrenceId === 'string' && Object.hasOwn(overrides, recurrenceId) && overrides[recurrenceId]
  return isObject(patch) ? patch : undefined
}

/** The property that a pointer refers to, or into. */
export function rootOf(pointer: string): string {
  return stepsOf(pointer)[0]!
}

function stepsOf(pointer: string): string[] {
  return pointer.split('/').map(unescapePointer)
}

/** Sets a property, even if it is called "__proto__". */
export function setMember(parent: JsonObject, name: string, value: unknown): void {
  Object.defineProperty(parent, name, { value, writable: true, enumerable: true, configurable: true })
}
