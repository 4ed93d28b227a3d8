import { setTimeout as sleep } from 'node:timers/promises'

interface Pauses {
  /** What is done after each run of both. */
  between?: () => Promise<unknown>
  /** Milliseconds for what `work` leaves to be done when nobody waits any more. */
  rest?: number
}

/**
 * How many times longer `work` takes than `baseline`, by their medians.
 * They run by turns, so that whatever else the machine does slows both.
 */
export async function ratio(
  runs: number,
  work: () => Promise<unknown>,
  baseline: () => Promise<unknown>,
  { between, rest = 0 }: Pauses = {},
) {
  const times = { work: [] as number[], baseline: [] as number[] }
  for (let run = 0; run < runs; run++) {
    times.work.push(await milliseconds(work))
    if (rest) await sleep(rest)
    times.baseline.push(await milliseconds(baseline))
    await between?.()
  }
  return median(times.work) / median(times.baseline)
}

async function milliseconds(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now()
  await work()
  return performance.now() - began
}

export function median(times: number[]): number {
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!
}
