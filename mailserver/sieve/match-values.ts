import { type Node, textsOf } from './parse-script.ts'

type Match = (value: string, key: string) => readonly string[] | undefined

const relations: Record<string, (order: number) => boolean> = {
  gt: (order) => order > 0,
  ge: (order) => order >= 0,
  lt: (order) => order < 0,
  le: (order) => order <= 0,
  eq: (order) => order === 0,
  ne: (order) => order !== 0,
}

/**
 * Compares values with keys, as specified by the tags of a test. Returns the matching text, followed by the texts that
 * the key's wildcards match. Returns undefined if no value matches.
 */
export function matchValues(
  { tags }: Node,
  values: readonly string[],
  keys: readonly string[],
): readonly string[] | undefined {
  const [comparator = 'i;ascii-casemap'] = textsOf(tags.get('comparator'))
  const [count] = textsOf(tags.get('count'))
  if (count !== undefined) {
    const isMatch = keys.some((key) => relations[count]?.(values.length - Number(key)))
    return isMatch ? [String(values.length)] : undefined
  }
  const match = createMatcher(tags, comparator)
  for (const value of values) {
    for (const key of keys) {
      const matches = match(value, key)
      if (matches) return matches
    }
  }
  return undefined
}

function createMatcher(tags: Node['tags'], comparator: string): Match {
  const isExact = comparator === 'i;octet'
  const normalize = (text: string) => (isExact ? text : text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase()))
  const [relation] = textsOf(tags.get('value'))
  if (relation !== undefined) {
    return (value, key) =>
      relations[relation]?.(compare(normalize(value), normalize(key), comparator)) ? [value] : undefined
  }
  if (tags.has('contains')) return (value, key) => (normalize(value).includes(normalize(key)) ? [value] : undefined)
  const flags = isExact ? 'su' : 'sui'
  if (tags.has('regex')) return (value, key) => new RegExp(key, flags).exec(value) ?? undefined
  if (tags.has('matches')) return (value, key) => new RegExp(`^${toPattern(key)}$`, flags).exec(value) ?? undefined
  return (value, key) => (compare(normalize(value), normalize(key), comparator) === 0 ? [value] : undefined)
}

function compare(value: string, key: string, comparator: string): number {
  if (comparator !== 'i;ascii-numeric') return value < key ? -1 : Number(value > key)
  // A text that doesn't start with a digit is greater than every number.
  const [a, b] = [value, key].map((text) => Number(/^\d+/.exec(text)?.[0] ?? Number.POSITIVE_INFINITY)) as [
    number,
    number,
  ]
  return a < b ? -1 : Number(a > b)
}

/**
 * Converts wildcards to a regular expression. "*" is any text and "?" is one character, unless a backslash precedes
 * them.
 */
function toPattern(key: string): string {
  return key.replace(/\\([\s\S])|[\s\S]/g, (character, escaped?: string) => {
    if (escaped === undefined && character === '*') return '(.*?)'
    if (escaped === undefined && character === '?') return '(.)'
    return RegExp.escape(escaped ?? character)
  })
}
