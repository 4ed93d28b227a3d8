import { type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { shortText } from '../../jmap/answers.ts'

const CONTEXTS = new Map([
  ['private', 'Home'],
  ['work', 'Work'],
])
const FEATURES = new Map([
  ['mobile', 'Mobile'],
  ['fax', 'Fax'],
  ['pager', 'Pager'],
])
/** How Apple's programs write the labels that they translate: "_$!<AssistantPhone>!$_". */
const TRANSLATED = /^_\$!<(.*)>!\$_$/

/** A label as it is meant to be read. */
export function plainLabel(label: string): string {
  const [, name] = TRANSLATED.exec(label) ?? []
  return name?.replace(/(?<=[a-z])(?=[A-Z])/g, ' ') ?? label
}

/** What an address or a number is for, as programs have marked it that set no label: "Home Fax". */
export function usageOf({ contexts, features }: JsonObject): string {
  const words = (names: ReadonlyMap<string, string>, marks: unknown) =>
    trueKeys(marks).flatMap((mark) => names.get(mark) ?? [])
  return [...words(CONTEXTS, contexts), ...words(FEATURES, features)].join(' ')
}

export function entryLabel(entry: JsonObject): string {
  return plainLabel(shortText(entry.label, 100)) || usageOf(entry)
}
