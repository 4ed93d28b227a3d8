import { type JsonObject, isObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
import { shortText } from '../../jmap/responses.ts'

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

/** By what programs know each usage that is told in words, so that "home fax" is a fax at home. */
const MARKS = new Map<string, { context?: string; feature?: string }>(
  [undefined, ...CONTEXTS.keys()].flatMap((context) =>
    [undefined, ...FEATURES.keys()].map((feature) => {
      const words = [context && CONTEXTS.get(context), feature && FEATURES.get(feature)].filter(Boolean).join(' ')
      return [words.toLowerCase(), { ...(context && { context }), ...(feature && { feature }) }]
    }),
  ),
)

/** Whether a label says no more than that an entry is for none of these. */
export function isOther(label: unknown): boolean {
  return typeof label === 'string' && label.toLowerCase() === 'other'
}

/**
 * An entry that is for something else from now on. Few programs know labels: what all have a mark for is marked, and only
 * other words are a label, beside which the marks stay.
 */
export function labelledEntry({ label: _, ...entry }: JsonObject, label: string, isPhone: boolean): JsonObject {
  if (!label) return entry
  const marks = isOther(label) ? {} : MARKS.get(label.toLowerCase())
  if (!marks || (marks.feature && !isPhone)) return { ...entry, label }
  const { contexts, features, ...others } = entry
  return {
    ...others,
    ...markedAs('contexts', contexts, CONTEXTS, marks.context),
    ...markedAs('features', features, FEATURES, marks.feature),
    ...(isOther(label) && { label }),
  }
}

/** A number or an address that was only labelled, marked as what every program knows. */
export function markedEntry(entry: JsonObject, isPhone: boolean): JsonObject {
  const { label } = entry
  return typeof label === 'string' && usageOf(entry) === '' ? labelledEntry(entry, label, isPhone) : entry
}

/** A card in which all of them are. */
export function withMarkedUses<Card extends JsonObject>(card: Card): Card {
  const marked = (member: 'phones' | 'emails') => {
    if (!isObject(card[member])) return {}
    const entries = Object.entries(card[member]).map(([id, entry]) => [
      id,
      isObject(entry) ? markedEntry(entry, member === 'phones') : entry,
    ])
    return { [member]: Object.fromEntries(entries) }
  }
  return { ...card, ...marked('phones'), ...marked('emails') }
}

function markedAs(
  member: string,
  given: unknown,
  known: ReadonlyMap<string, string>,
  mark: string | undefined,
): JsonObject {
  const kept = Object.entries(asObject(given)).filter(([name]) => !known.has(name))
  const marks = Object.fromEntries(mark ? [...kept, [mark, true]] : kept)
  return Object.keys(marks).length > 0 ? { [member]: marks } : {}
}
