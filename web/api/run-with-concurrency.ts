const MOST_AT_ONCE = 4

/** Runs the task for every element, a few at a time. Fails as soon as one fails. */
export async function runWithConcurrency<T>(list: readonly T[], task: (element: T) => Promise<void>): Promise<void> {
  const waiting = list.values()
  const worker = async () => {
    for (const element of waiting) await task(element)
  }
  await Promise.all(Array.from({ length: Math.min(MOST_AT_ONCE, list.length) }, worker))
}
