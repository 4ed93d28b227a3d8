/** 64 KiB per second, so that files also arrive over a connection of half a megabit. */
const MIN_BYTES_PER_MS = 65_536 / 1000

/** The timeout for a request that transfers a file, in milliseconds. */
export function transferTimeout(bytes: number, requestTimeout: number): number {
  return requestTimeout + Math.ceil(bytes / MIN_BYTES_PER_MS)
}
