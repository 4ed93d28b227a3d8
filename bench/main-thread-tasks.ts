import type { Browser, Page } from 'playwright-core'

interface TraceEvent {
  name: string
  pid: number
  tid: number
  ts: number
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
  const categories = ['toplevel', 'blink.user_timing']
  await browser.startTracing(page, { categories })
  await act()
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: TraceEvent[] }
  const threads = traceEvents.filter(({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain')
  const main = new Set(threads.map(({ pid, tid }) => `${pid} ${tid}`))
  const end = traceEvents.find(({ name }) => name === END_MARK)?.ts ?? Number.POSITIVE_INFINITY
  return traceEvents
    .filter(
      ({ name, pid, tid, ts }) => name === 'ThreadControllerImpl::RunTask' && ts < end && main.has(`${pid} ${tid}`),
    )
    .map(({ tdur = 0 }) => tdur / 1000)
}
