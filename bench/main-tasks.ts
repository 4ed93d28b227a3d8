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

/** The page sets this mark where what is measured ends; without it, all counts. */
export const END = 'measured'

/**
 * How many milliseconds each task keeps the page's main thread while something is done. Only the thread's own processor
 * time counts, so that other work on the machine does not.
 */
export async function mainTasks(browser: Browser, page: Page, act: () => Promise<unknown>): Promise<number[]> {
  const categories = ['toplevel', 'blink.user_timing']
  await browser.startTracing(page, { categories })
  await act()
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as { traceEvents: TraceEvent[] }
  const threads = traceEvents.filter(({ name, args }) => name === 'thread_name' && args.name === 'CrRendererMain')
  const main = new Set(threads.map(({ pid, tid }) => `${pid} ${tid}`))
  const end = traceEvents.find(({ name }) => name === END)?.ts ?? Number.POSITIVE_INFINITY
  return traceEvents
    .filter(
      ({ name, pid, tid, ts }) => name === 'ThreadControllerImpl::RunTask' && ts < end && main.has(`${pid} ${tid}`),
    )
    .map(({ tdur = 0 }) => tdur / 1000)
}
