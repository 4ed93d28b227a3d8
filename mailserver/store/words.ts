/** The words of a text as the search index keeps them: lower case, without accents and common English endings. */
export function wordsOf(text: string): Set<string> {
  return new Set((plain(text).match(/[\p{L}\p{N}]+/gu) ?? []).map(stem))
}

/** Whether a text has all these words. Most texts are out at the first look, without being taken apart. */
export function hasWords(text: string, wanted: ReadonlySet<string>): boolean {
  const all = plain(text)
  return [...wanted].every((word) => all.includes(word)) && wanted.isSubsetOf(wordsOf(text))
}

function plain(text: string): string {
  const isAscii = /^[\0-\x7f]*$/.test(text)
  return (isAscii ? text : text.normalize('NFKD').replace(/\p{M}/gu, '')).toLowerCase()
}

function stem(word: string): string {
  if (word.length < 5) return word.replace(/(?<=..)s$/, '')
  return word.replace(/(?:ing|ed|es|s)$/, '').replace(/e$/, '')
}
