import { asObject, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { shortText } from '../../jmap/responses.ts'

const CONTEXT_LABELS = new Map([
  ['private', 'Home'],
  ['work', 'Work'],
])
const FEATURE_LABELS = new Map([
  ['mobile', 'Mobile'],
  ['fax', 'Fax'],
  ['pager', 'Pager'],
])
/** How Apple's programs write the labels that they translate: "_$!<AssistantPhone>!$_". */
const APPLE_LABEL = /^_\$!<(.*)>!\$_$/

/** A label as it is meant to be read. */
export function readableLabel(label: string): string {
  const [, name] = APPLE_LABEL.exec(label) ?? []
  return name?.replace(/(?<=[a-z])(?=[A-Z])/g, ' ') ?? label
}

/** What an address or a number is for, as programs have marked it that set no label: "Home Fax". */
export function usageLabel({ contexts, features }: JsonObject): string {
  const labels = (labelsByFlag: ReadonlyMap<string, string>, flags: unknown) =>
    trueKeys(flags).flatMap((flag) => labelsByFlag.get(flag) ?? [])
  return [...labels(CONTEXT_LABELS, contexts), ...labels(FEATURE_LABELS, features)].join(' ')
}

export function entryLabel(entry: JsonObject): string {
  return readableLabel(shortText(entry.label, 100)) || usageLabel(entry)
}

/** By what programs know each usage that is told in words, so that "home fax" is a fax at home. */
const USES_BY_LABEL = new Map<string, { context?: string; feature?: string }>(
  [undefined, ...CONTEXT_LABELS.keys()].flatMap((context) =>
    [undefined, ...FEATURE_LABELS.keys()].map((feature) => {
      const words = [context && CONTEXT_LABELS.get(context), feature && FEATURE_LABELS.get(feature)]
        .filter(Boolean)
        .join(' ')
      return [words.toLowerCase(), { ...(context && { context }), ...(feature && { feature }) }]
    }),
  ),
)

/** Whether a label says no more than that an entry is for none of these. */
export function isOtherLabel(label: unknown): boolean {
  return typeof label === 'string' && label.toLowerCase() === 'other'
}

/**
 * An entry that is for something else from now on. Few programs know labels: what all have a mark for is marked, and only
 * other words are a label, beside which the marks stay.
 */
export function withLabel({ label: _, ...entry }: JsonObject, label: string, isPhone: boolean): JsonObject {
  if (!label) return entry
  const use = isOtherLabel(label) ? {} : USES_BY_LABEL.get(label.toLowerCase())
  if (!use || (use.feature && !isPhone)) return { ...entry, label }
  const { contexts, features, ...others } = entry
  return {
    ...others,
    ...setFlag('contexts', contexts, CONTEXT_LABELS, use.context),
    ...setFlag('features', features, FEATURE_LABELS, use.feature),
    ...(isOtherLabel(label) && { label }),
  }
}

/** A number or an address that was only labelled, marked as what every program knows. */
export function withStandardUse(entry: JsonObject, isPhone: boolean): JsonObject {
  const { label } = entry
  return typeof label === 'string' && usageLabel(entry) === '' ? withLabel(entry, label, isPhone) : entry
}

/** A card in which all of them are. */
export function withStandardUses<Card extends JsonObject>(card: Card): Card {
  const standardized = (property: 'phones' | 'emails') => {
    if (!isObject(card[property])) return {}
    const entries = Object.entries(card[property]).map(([id, entry]) => [
      id,
      isObject(entry) ? withStandardUse(entry, property === 'phones') : entry,
    ])
    return { [property]: Object.fromEntries(entries) }
  }
  return { ...card, ...standardized('phones'), ...standardized('emails') }
}

function setFlag(
  property: string,
  flags: unknown,
  labelsByFlag: ReadonlyMap<string, string>,
  flag: string | undefined,
): JsonObject {
  const otherFlags = Object.entries(asObject(flags)).filter(([name]) => !labelsByFlag.has(name))
  const newFlags = Object.fromEntries(flag ? [...otherFlags, [flag, true]] : otherFlags)
  return Object.keys(newFlags).length > 0 ? { [property]: newFlags } : {}
}
