/** As the server writes moments: to the second. */
export function formatTime(time: number): string {
  return new Date(time).toISOString().replace(/\.\d+/, '')
}

/** The server's time. A test can put it forward, so that what waits for a time comes due. */
export class Clock {
  #offset = 0

  now(): number {
    return Date.now() + this.#offset
  }

  advance(milliseconds: number): void {
    this.#offset += milliseconds
  }
}
