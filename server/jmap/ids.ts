import { isNonEmptyString } from '../../shared/lib/json.ts'

/** RFC 8620, section 1.2, allows 255 bytes, but the bridge's own ids contain folder paths and may be longer. */
const MAX_ID_LENGTH = 1024

/** Whether a value can be a JMAP id. */
export function isId(value: unknown): value is string {
  return isNonEmptyString(value, MAX_ID_LENGTH)
}

/** Splits a list into batches of a size that the mail server accepts. */
export function batches<T>(items: T[], size: number): T[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  )
}
