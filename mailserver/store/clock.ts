/** As the server writes moments: to the second. */
export function timeText(time: number): string {
  return new Date(time).toISOString().replace(/\.\d+/, '')
}

/** The server's time. A test can put it forward, so that what waits for a time comes due. */
export class Clock {
  #ahead = 0

  now(): number {
    return Date.now() + this.#ahead
  }

  advance(milliseconds: number): void {
    this.#ahead += milliseconds
  }
}
