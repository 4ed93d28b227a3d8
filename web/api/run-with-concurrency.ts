const MAX_CONCURRENT = 4

/** Runs a task for each element, a few at the same time. Fails as soon as one of them fails. */
export async function runWithConcurrency<T>(list: readonly T[], task: (element: T) => Promise<void>): Promise<void> {
  const queue = list.values()
  const worker = async () => {
    for (const element of queue) await task(element)
  }
  await Promise.all(Array.from({ length: Math.min(MAX_CONCURRENT, list.length) }, worker))
}
