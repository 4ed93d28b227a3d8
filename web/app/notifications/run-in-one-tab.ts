/** Runs a task in one tab at a time. Other tabs wait, and the next one takes over when the current one is closed. */
export async function runInOneTab(lock: string, signal: AbortSignal, task: () => Promise<void>): Promise<void> {
  try {
    await navigator.locks.request(lock, { signal }, () => (signal.aborted ? undefined : task()))
  } catch (error) {
    if (!signal.aborted) throw error
  }
}
