import { object } from './json.ts'

/** Tells whether a value that came in is what its type says. */
export type Check<T> = (value: unknown) => value is T

/** One check for each field of a record: a field without one does not compile. */
export type Checks<T> = { [Field in keyof T]-?: Check<T[Field]> }

type Variant<T, Kind> = T extends { kind: infer Own } ? (Kind extends Own ? Omit<T, 'kind'> : never) : never
type VariantChecks<T extends { kind: string }> = { [Kind in T['kind']]: Checks<Variant<T, Kind>> }

/** An object whose fields pass their checks; it may have others, which nobody reads. */
export function record<T extends object>(checks: Checks<T>): Check<T> {
  return (value): value is T => object(value) && passes(value, checks)
}

/** The same without any other field: for what is stored as it came in. */
export function exactRecord<T extends object>(checks: Checks<T>): Check<T> {
  return (value): value is T =>
    object(value) && Object.keys(value).every((field) => Object.hasOwn(checks, field)) && passes(value, checks)
}

/** A record whose `kind` tells which fields it has. */
export function variants<T extends { kind: string }>(checks: VariantChecks<T>): Check<T> {
  const byKind = new Map<unknown, object>(Object.entries(checks))
  return (value): value is T => {
    const fields = object(value) ? byKind.get(value.kind) : undefined
    return fields !== undefined && passes(value as object, fields)
  }
}

export function optional<T>(check: Check<T>): Check<T | undefined> {
  return (value): value is T | undefined => value === undefined || check(value)
}

export function nullable<T>(check: Check<T>): Check<T | null> {
  return (value): value is T | null => value === null || check(value)
}

export function listOf<T>(check: Check<T>, most = Number.MAX_SAFE_INTEGER): Check<T[]> {
  return (value): value is T[] => Array.isArray(value) && value.length <= most && value.every(check)
}

export function oneOf<const T extends string>(...values: T[]): Check<T> {
  return (value): value is T => values.some((each) => each === value)
}

/** For a field that is checked later, in words of its own. */
export function isAnything(_: unknown): _ is unknown {
  return true
}

/** For a field that other variants have. */
export function isAbsent(value: unknown): value is undefined {
  return value === undefined
}

export function isString(value: unknown): value is string {
  return typeof value === 'string'
}

export function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean'
}

function passes(value: object, checks: object): boolean {
  return Object.entries(checks).every(([field, check]) => check(Reflect.get(value, field)))
}
