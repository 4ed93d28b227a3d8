interface Line {
  running: number
  waiting: (() => void)[]
}

/**
 * Mail servers answer only so many requests of one user at once and refuse the next, so ours wait in line.
 * Keyed by mail server and user name, since several connections can be one user there.
 */
const lines = new Map<string, Line>()

export async function inTurn<T>(key: string, most: number, work: () => Promise<T>): Promise<T> {
  const line = lines.get(key) ?? { running: 0, waiting: [] }
  lines.set(key, line)
  if (line.running >= most) await new Promise<void>((resolve) => line.waiting.push(resolve))
  else line.running++
  try {
    return await work()
  } finally {
    const next = line.waiting.shift()
    if (next) next()
    else if (--line.running === 0) lines.delete(key)
  }
}
