import { isObject } from './json.ts'

/** Checks whether received data has the expected type. */
export type Check<T> = (value: unknown) => value is T

/** A check for each field of a record. If one is missing, the code doesn't compile. */
export type Checks<T> = { [Field in keyof T]-?: Check<T[Field]> }

type Variant<T, Kind> = T extends { kind: infer Own } ? (Kind extends Own ? Omit<T, 'kind'> : never) : never
type VariantChecks<T extends { kind: string }> = { [Kind in T['kind']]: Checks<Variant<T, Kind>> }

/** Checks an object. Other fields are allowed. */
export function record<T extends object>(checks: Checks<T>): Check<T> {
  return (value): value is T => isObject(value) && passes(value, checks)
}

/** Checks an object that must not have other fields, since it is stored unchanged. */
export function exactRecord<T extends object>(checks: Checks<T>): Check<T> {
  return (value): value is T =>
    isObject(value) && Object.keys(value).every((field) => Object.hasOwn(checks, field)) && passes(value, checks)
}

/** Checks an object of a discriminated union, whose `kind` determines the fields. */
export function variants<T extends { kind: string }>(checks: VariantChecks<T>): Check<T> {
  const byKind = new Map<unknown, object>(Object.entries(checks))
  return (value): value is T => {
    const fields = isObject(value) ? byKind.get(value.kind) : undefined
    return fields !== undefined && passes(value as object, fields)
  }
}

export function optional<T>(check: Check<T>): Check<T | undefined> {
  return (value): value is T | undefined => value === undefined || check(value)
}

export function nullable<T>(check: Check<T>): Check<T | null> {
  return (value): value is T | null => value === null || check(value)
}

export function listOf<T>(check: Check<T>, maxLength = Number.MAX_SAFE_INTEGER): Check<T[]> {
  return (value): value is T[] => Array.isArray(value) && value.length <= maxLength && value.every(check)
}

export function oneOf<const T extends string>(...values: T[]): Check<T> {
  return (value): value is T => values.some((allowed) => allowed === value)
}

/** For a field that the service checks later, with its own error message. */
export function isAnything(_: unknown): _ is unknown {
  return true
}

/** For a field that only other variants have. */
export function isUndefined(value: unknown): value is undefined {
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
