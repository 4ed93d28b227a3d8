const MAX_WORDS = 8

/** Returns a pattern for the words of a search, or null if none is long enough to highlight. */
export function searchTermPattern(query: string): RegExp | null {
  const words = query
    .split(/\s+/)
    .filter((word) => word.length > 1)
    .slice(0, MAX_WORDS)
  return words.length > 0 ? new RegExp(`(${words.map(RegExp.escape).join('|')})`, 'gi') : null
}

interface HighlightedTextProps {
  text: string
  terms: RegExp | null
}

export function HighlightedText({ text, terms }: HighlightedTextProps) {
  if (!terms || !text) return text
  // Because of the capturing group, every second piece is a match.
  return text.split(terms).map((piece, index) => {
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces have no other identity
    return index % 2 ? <mark key={index}>{piece}</mark> : piece
  })
}
