import { setTimeout as sleep } from 'node:timers/promises'

interface RatioOptions {
  /** Called after each pair of runs, without being measured. */
  between?: () => Promise<unknown>
  /** The pause after `work`, in milliseconds, for what it leaves to do in the background. */
  pause?: number
}

/**
 * Returns how many times longer `work` takes than `baseline`, by their medians. They run alternately, so that other
 * programs on the machine slow down both.
 */
export async function ratio(
  runs: number,
  work: () => Promise<unknown>,
  baseline: () => Promise<unknown>,
  { between, pause = 0 }: RatioOptions = {},
) {
  const times = { work: [] as number[], baseline: [] as number[] }
  for (let run = 0; run < runs; run++) {
    times.work.push(await measureTime(work))
    if (pause) await sleep(pause)
    times.baseline.push(await measureTime(baseline))
    await between?.()
  }
  return median(times.work) / median(times.baseline)
}

async function measureTime(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

export function median(times: number[]): number {
  return times.sort((a, b) => a - b)[Math.floor(times.length / 2)]!
}
