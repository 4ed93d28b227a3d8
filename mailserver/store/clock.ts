/** Formats a time in UTC, without fractions of a second. */
export function formatTime(time: number): string {
  return new Date(time).toISOString().replace(/\.\d+/, '')
}

/** The server's clock. A test can advance it, so that everything that waits for a time becomes due. */
export class Clock {
  #offset = 0

  now(): number {
    return Date.now() + this.#offset
  }

  advance(milliseconds: number): void {
    this.#offset += milliseconds
  }
}
