const held = new Set<object>()
const finishing = new Set<() => Promise<boolean>>()
const followers = new Set<() => void>()

/** Something would be lost, unsaved text or a running change: the browser asks before the page is left. The result ends it. */
export function holdWork(): () => void {
  const work = new AbortController()
  held.add(work)
  tellFollowers()
  window.addEventListener('beforeunload', (event) => event.preventDefault(), { signal: work.signal })
  return () => {
    held.delete(work)
    work.abort()
    tellFollowers()
  }
}

/** Tells when `isWorkHeld` may have changed. The result ends it. */
export function followHeldWork(listener: () => void): () => void {
  followers.add(listener)
  return () => followers.delete(listener)
}

/** For other ways to lose it. */
export function isWorkHeld(): boolean {
  return held.size > 0
}

/** For what is about to happen anyway: it happens before whatever would end it. The result takes it back. */
export function finishFirst(finish: () => Promise<boolean>): () => void {
  finishing.add(finish)
  return () => finishing.delete(finish)
}

/** Before the mailbox is left. False when something went wrong: it is shown, and the user stays. */
export async function finishWork(): Promise<boolean> {
  const finished = await Promise.all([...finishing].map((finish) => finish()))
  return finished.every(Boolean)
}

function tellFollowers(): void {
  for (const listener of followers) listener()
}
