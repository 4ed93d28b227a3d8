/** The words of a text as the search index keeps them: lower case, without accents and common English endings. */
export function wordsOf(text: string): Set<string> {
  const plain = text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase()
  return new Set((plain.match(/[\p{L}\p{N}]+/gu) ?? []).map(stem))
}

function stem(word: string): string {
  if (word.length < 5) return word.replace(/(?<=..)s$/, '')
  return word.replace(/(?:ing|ed|es|s)$/, '').replace(/e$/, '')
}
