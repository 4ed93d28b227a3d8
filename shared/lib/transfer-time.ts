/** A line that moves 64 KiB a second (half a megabit) still gets its file through. */
const SLOWEST_BYTES_PER_MS = 65_536 / 1000

/** How long a transfer of this size may take, beside the time that any request may take. */
export function transferTimeout(bytes: number, requestTimeout: number): number {
  return requestTimeout + Math.ceil(bytes / SLOWEST_BYTES_PER_MS)
}
