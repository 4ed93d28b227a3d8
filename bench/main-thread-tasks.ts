import type { Browser, Page } from 'playwright-core'

interface TraceEvent {
  name: string
  pid: number
  tid: number
  ts: number
  dur?: number
  /** The processor time of the thread, in microseconds. */
  tdur?: number
  args: { name?: string }
}

/** Tasks after the performance mark with this name aren't counted. */
export const END_MARK = 'measured'

/**
 * Returns how many milliseconds each task of the page's main thread takes during an action. Counts only the thread's
 * processor time, which doesn't depend on what else the machine does.
 */
export async function measureTasks(browser: Browser, page: Page, act: () => Promise<unknown>): Promise<number[]> {
  const traceEvents = await trace(browser, page, act)
  const threads = traceEvents.filter(({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain')
  const main = new Set(threads.map(({ pid, tid }) => `${pid} ${tid}`))
  const end = traceEvents.find(({ name }) => name === END_MARK)?.ts ?? Number.POSITIVE_INFINITY
  return traceEvents
    .filter(
      ({ name, pid, tid, ts }) => name === 'ThreadControllerImpl::RunTask' && ts < end && main.has(`${pid} ${tid}`),
    )
    .map(({ tdur = 0 }) => tdur / 1000)
}

/**
 * Returns how many milliseconds of processor time the page's main thread needs from the start of an action until the
 * page sets the mark `END_MARK`.
 */
export async function measureBusyTime(browser: Browser, page: Page, act: () => Promise<unknown>): Promise<number> {
  const traceEvents = await trace(browser, page, act)
  const end = traceEvents.find(({ name }) => name === END_MARK)!
  const events = traceEvents.filter(({ pid, tid, ts, dur }) => dur && pid === end.pid && tid === end.tid && ts < end.ts)
  let time = 0
  let coveredUntil = 0
  for (const { ts, dur = 0, tdur = 0 } of events.sort((one, other) => one.ts - other.ts || other.dur! - one.dur!)) {
    // The time of inner events is included in that of the outer one.
    if (ts < coveredUntil) continue
    coveredUntil = ts + dur
    time += tdur
  }
  return time / 1000
}

export async function trace(
  browser: Browser,
  page: Page,
  act: () => Promise<unknown>,
  categories = ['toplevel', 'blink.user_timing'],
): Promise<TraceEvent[]> {
  await browser.startTracing(page, { categories })
  await act()
  return JSON.parse((await browser.stopTracing()).toString()).traceEvents
}
