import { text } from '../../shared/lib/json.ts'

/** Longer than any that a mail server gives out. */
const LONGEST_ID = 1024

/** Whether a value that came in can be an id of the mail server. */
export function isId(value: unknown): value is string {
  return text(value, LONGEST_ID)
}

/** Cuts a list of ids into requests that the mail server accepts. */
export function batches<T>(items: T[], size: number): T[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  )
}
