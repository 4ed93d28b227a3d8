/** Text as it was written, or a quotation, which can hold further ones. */
export type QuotedText = string | QuotedText[]

interface Run {
  depth: number
  text: string
}

const DEEPEST = 4
/** Whoever quotes more often wants to keep the page busy. */
const MOST_RUNS = 1_000
const MARKS = /^(?:> ?)+/

/** Takes plain text apart at its lines that begin with ">". */
export function parseQuotations(text: string): QuotedText[] {
  const runs: Run[] = []
  for (const line of text.split('\n')) {
    const marks = MARKS.exec(line)?.[0] ?? ''
    const depth = Math.min(marks.split('>').length - 1, DEEPEST)
    const words = line.slice(marks.length)
    const last = runs.at(-1)
    if (last?.depth === depth) last.text += `\n${words}`
    else if (runs.push({ depth, text: words }) > MOST_RUNS) return [text]
  }
  return nested(runs, 0)
}

function nested(runs: Run[], depth: number): QuotedText[] {
  const pieces: QuotedText[] = []
  for (let index = 0; index < runs.length; index++) {
    const run = runs[index]!
    if (run.depth === depth) {
      pieces.push(run.text)
      continue
    }
    const after = runs.findIndex((other, at) => at > index && other.depth <= depth)
    const end = after < 0 ? runs.length : after
    pieces.push(nested(runs.slice(index, end), depth + 1))
    index = end - 1
  }
  return pieces
}
