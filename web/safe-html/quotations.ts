/** Text, or a quotation that can contain further ones. */
export type QuotedText = string | QuotedText[]

interface Run {
  depth: number
  text: string
}

const MAX_DEPTH = 4
/** More changes than this only occur in messages that were made to block the page. */
const MAX_RUNS = 1_000
const QUOTE_PREFIX = /^(?:> ?)+/

/** Splits plain text into text and quotations, which are lines that begin with ">". */
export function parseQuotations(text: string): QuotedText[] {
  const runs: Run[] = []
  for (const line of text.split('\n')) {
    const prefix = QUOTE_PREFIX.exec(line)?.[0] ?? ''
    const depth = Math.min(prefix.split('>').length - 1, MAX_DEPTH)
    const content = line.slice(prefix.length)
    const last = runs.at(-1)
    if (last?.depth === depth) last.text += `\n${content}`
    else if (runs.push({ depth, text: content }) > MAX_RUNS) return [text]
  }
  return nestRuns(runs, 0)
}

function nestRuns(runs: Run[], depth: number): QuotedText[] {
  const parts: QuotedText[] = []
  for (let index = 0; index < runs.length; index++) {
    const run = runs[index]!
    if (run.depth === depth) {
      parts.push(run.text)
      continue
    }
    const after = runs.findIndex((other, at) => at > index && other.depth <= depth)
    const end = after < 0 ? runs.length : after
    parts.push(nestRuns(runs.slice(index, end), depth + 1))
    index = end - 1
  }
  return parts
}
