const held = new Set<object>()
const heldBeside = new Set<object>()
const finishing = new Set<() => Promise<boolean>>()
const followers = new Set<() => void>()

/** Something would be lost, unsaved text or a running change: the browser asks before the page is left. The result ends it. */
export function holdWork(): () => void {
  const work = new AbortController()
  held.add(work)
  tellFollowers()
  askBeforeUnload(work.signal)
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

/** For what can wait: settles as soon as nothing would be lost that is in the way. */
export async function workReleased(): Promise<void> {
  if (!isWorkHeld()) return
  const { promise, resolve } = Promise.withResolvers<void>()
  const end = followHeldWork(() => !isWorkHeld() && resolve())
  await promise
  end()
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

/**
 * Work goes on beside whatever else the user does in this mailbox: the browser asks before the page is left, and who wants
 * to leave the mailbox is shown it instead. The result ends it.
 */
export function holdMailbox(show: () => void): () => void {
  const work = new AbortController()
  heldBeside.add(work)
  askBeforeUnload(work.signal)
  const release = finishFirst(async () => {
    show()
    return false
  })
  return () => {
    heldBeside.delete(work)
    work.abort()
    release()
  }
}

/** Something would be lost with the mailbox, be it in the way or beside what the user does. */
export function isMailboxHeld(): boolean {
  return isWorkHeld() || heldBeside.size > 0
}

function askBeforeUnload(signal: AbortSignal): void {
  window.addEventListener('beforeunload', (event) => event.preventDefault(), { signal })
}

function tellFollowers(): void {
  for (const listener of followers) listener()
}
