import type { ServerResponse } from 'node:http'

/** Bytes of answers that may wait for the browsers of one person, and for all of those whose names cost nothing. */
const MOST = 67_108_864
const MOST_OF_OUTSIDERS = 4 * MOST

/** By whose they are, from the oldest on, with the bytes of each. */
const untaken = new Map<string, Map<ServerResponse, number>>()

interface Asker {
  key: string
  isOutsider: boolean
}

/** Holds an answer until it is taken. Whoever asks for more and more and takes none of it loses the oldest ones. */
export function holdAnswer(response: ServerResponse, bytes: number, { key, isOutsider }: Asker): void {
  const [whose, most] = isOutsider ? ['outsiders', MOST_OF_OUTSIDERS] : [key, MOST]
  const answers = untaken.get(whose) ?? new Map<ServerResponse, number>()
  untaken.set(whose, answers.set(response, bytes))
  const letGo = () => {
    if (answers.delete(response) && answers.size === 0) untaken.delete(whose)
  }
  response.once('finish', letGo).once('close', letGo)
  let excess = answers.values().reduce((sum, each) => sum + each, -most)
  for (const [oldest, size] of answers) {
    if (excess <= 0 || oldest === response) return
    excess -= size
    answers.delete(oldest)
    oldest.destroy()
  }
}
