import type { ImapFlow } from 'imapflow'

/** Bytes in use from which on room is made, and milliseconds after which that is looked at. */
const MUCH = 805_306_368
const LOOK = 100

const lines = new Set<ImapFlow>()
const memories = new Set<() => void>()
let watch: NodeJS.Timeout | undefined

/** What is remembered of such people is forgotten first: they are asked again. Gives what ends that. */
export function forgetWhenFull(forget: () => void): () => void {
  memories.add(forget)
  return () => memories.delete(forget)
}

/**
 * Whoever names the own mail server can be as many people as they like, and what each of them is sent may be large. Before
 * all of it together fills the memory, the lines that have brought most are cut.
 */
export function watchOutsider(line: ImapFlow): void {
  lines.add(line)
  line.once('close', () => {
    lines.delete(line)
    if (lines.size > 0) return
    clearInterval(watch)
    watch = undefined
  })
  watch ??= setInterval(makeRoom, LOOK).unref()
}

export function makeRoom(): void {
  const { heapUsed, arrayBuffers } = process.memoryUsage()
  let excess = heapUsed + arrayBuffers - MUCH
  if (excess <= 0) return
  for (const forget of memories) forget()
  const received = new Map(Array.from(lines, (line) => [line, line.stats().received]))
  for (const [line, bytes] of [...received].sort(([, one], [, other]) => other - one)) {
    if (excess <= 0) return
    excess -= bytes
    line.close()
  }
}
