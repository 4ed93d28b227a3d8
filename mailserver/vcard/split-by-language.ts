import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { escapePointer } from '../../shared/lib/json-pointer.ts'
import type { VcardLine } from './vcard-lines.ts'

const altIdOf = ({ parameters }: VcardLine) => (parameters.get('altid') ?? parameters.get('alt-id'))?.[0]
const languageOf = ({ parameters }: VcardLine) => parameters.get('language')?.[0]?.toLowerCase()

/** The properties of a vCard in its main language, and once for each language of its translations. */
interface LanguageVersions {
  language: string | undefined
  lines: VcardLine[]
  others: Map<string, VcardLine[]>
}

/**
 * Separates the translations of a vCard. Properties with the same ALTID are translations of each other (RFC 6350,
 * section 5.4).
 */
export function splitByLanguage(all: readonly VcardLine[]): LanguageVersions {
  const cardLanguage = all.find(({ name }) => name === 'language')?.value
  const language = cardLanguage?.toLowerCase() ?? commonLanguage(all)
  const isOriginal = (line: VcardLine) => [undefined, language].includes(languageOf(line))
  const isSame = (one: VcardLine, other: VcardLine) => one.name === other.name && altIdOf(one) === altIdOf(other)
  const findOriginal = (line: VcardLine) =>
    isOriginal(line) || altIdOf(line) === undefined
      ? undefined
      : all.find((other) => isOriginal(other) && isSame(other, line))
  const translated = all.filter(findOriginal)
  const lines = all.filter((line) => !translated.includes(line))
  const others = [...new Set(translated.map((line) => languageOf(line)!))].map((other): [string, VcardLine[]] => [
    other,
    lines.map((line) => translated.find((each) => languageOf(each) === other && findOriginal(each) === line) ?? line),
  ])
  return { language: cardLanguage === undefined ? language : undefined, lines, others: new Map(others) }
}

/** Returns the most frequent language of the properties, if at least two specify one. */
function commonLanguage(lines: readonly VcardLine[]): string | undefined {
  const languages = lines.map(languageOf).filter((language) => language !== undefined)
  const count = (language: string) => languages.filter((other) => other === language).length
  return languages.length < 2 ? undefined : languages.toSorted((a, b) => count(b) - count(a))[0]
}

/** Returns the members of a translated card that differ from the original, by path. */
export function compareMembers(original: JsonObject, translated: JsonObject, pathPrefix = ''): [string, unknown][] {
  return Object.entries(translated).flatMap(([name, value]): [string, unknown][] => {
    const originalValue = original[name]
    const path = pathPrefix + escapePointer(name)
    if (isObject(value) && isObject(originalValue)) return compareMembers(originalValue, value, `${path}/`)
    return JSON.stringify(value) === JSON.stringify(originalValue) ? [] : [[path, value]]
  })
}
