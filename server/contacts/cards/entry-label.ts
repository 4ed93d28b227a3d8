import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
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
/** Apple's programs store labels that they can translate in this form: "_$!<AssistantPhone>!$_". */
const APPLE_LABEL = /^_\$!<(.*)>!\$_$/

/** Returns "Assistant Phone" for a label in Apple's form. Other labels are returned unchanged. */
export function readableLabel(label: string): string {
  const [, name] = APPLE_LABEL.exec(label) ?? []
  return name?.replace(/(?<=[a-z])(?=[A-Z])/g, ' ') ?? label
}

/** Describes the contexts and features of an address or a phone number: "Home Fax". */
export function usageLabel({ contexts, features }: JsonObject): string {
  const labels = (labelsByFlag: ReadonlyMap<string, string>, flags: unknown) =>
    trueKeys(flags).flatMap((flag) => labelsByFlag.get(flag) ?? [])
  return [...labels(CONTEXT_LABELS, contexts), ...labels(FEATURE_LABELS, features)].join(' ')
}

export function entryLabel(entry: JsonObject): string {
  return readableLabel(shortText(entry.label, 100)) || usageLabel(entry)
}

/**
 * The context and feature for each label that can be expressed by them: "home fax" is a fax number in a private
 * context.
 */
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

/** Whether a label is "Other", which means none of the other uses. */
export function isOtherLabel(label: unknown): boolean {
  return typeof label === 'string' && label.toLowerCase() === 'other'
}

/**
 * Changes the label of an entry. Few programs support labels, so contexts and features are used wherever they can
 * express the same. Only other labels are stored as a label, in addition to the contexts and features that the entry
 * has.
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

/** Replaces a label by contexts and features if they can express the same. */
export function withStandardUse(entry: JsonObject, isPhone: boolean): JsonObject {
  const { label } = entry
  return typeof label === 'string' && usageLabel(entry) === '' ? withLabel(entry, label, isPhone) : entry
}

/** Applies `withStandardUse` to all phone numbers and email addresses of a card. */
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
  const otherFlags = Object.entries(objectOf(flags)).filter(([name]) => !labelsByFlag.has(name))
  const newFlags = Object.fromEntries(flag ? [...otherFlags, [flag, true]] : otherFlags)
  return Object.keys(newFlags).length > 0 ? { [property]: newFlags } : {}
}
