import {
  type ContactComponent,
  type ContactStructure,
  componentText,
  nameKinds,
} from '../../../shared/contacts/contact-structures.ts'

/** A stored name or address: its text, and the components that other programs display. */
export interface StoredText {
  text: string
  structure: ContactStructure
}

/**
 * Updates the text after its components have changed. Everything else in it is kept, such as the addition in "Ann Fox
 * (chess)" or a name like "Mum".
 */
export function deriveText(
  { text, structure: previous }: StoredText,
  current: ContactStructure,
  variantsOf: TextVariants,
): string {
  const variant = variantsOf(previous).indexOf(text)
  return variant < 0 ? replaceComponents(text, previous.components, current.components) : variantsOf(current)[variant]!
}

/** Whether a text contains more than its components, and so has to be edited separately. */
export function isIndependentText({ text, structure }: StoredText, variantsOf: TextVariants): boolean {
  const { components } = structure
  if (components.length === 0) return true
  return !variantsOf(structure).includes(text) && /[\p{L}\p{N}]/u.test(replaceComponents(text, components, []))
}

/** Returns the texts that can be formed from components. */
type TextVariants = (structure: ContactStructure) => string[]

/** The components in their order, in the order of a Western name, and without spaces as in Japanese. */
export function nameVariants({ components, ordered, separator }: ContactStructure): string[] {
  const filled = components.filter(({ value }) => value !== '')
  const spoken = filled.filter(({ kind }) => kind !== 'separator').toSorted((a, b) => kindRank(a) - kindRank(b))
  return [componentText(filled, ordered ? separator : ' '), componentText(spoken), componentText(filled, '')]
}

export function addressVariants(structure: ContactStructure): string[] {
  return [addressText(structure), componentText(structure.components, '')]
}

export function addressText({ components, ordered, separator }: ContactStructure): string {
  return componentText(components, ordered ? separator : ', ')
}

export function kindRank({ kind }: Pick<ContactComponent, 'kind'>): number {
  const rank = nameKinds.findIndex((option) => option.kind === kind)
  return rank < 0 ? nameKinds.length : rank
}

/** Replaces the values of the previous components in the text by the current ones. */
function replaceComponents(text: string, previous: ContactComponent[], current: ContactComponent[]): string {
  const remaining = previous.filter(({ kind, value }) => kind !== 'separator' && value.trim() !== '')
  if (remaining.length === 0) return text
  const values = remaining.map(({ value }) => value).sort((a, b) => b.length - a.length)
  const pattern = values.map(RegExp.escape).join('|')
  const changed = text.replace(new RegExp(`(?<![\\p{L}\\p{N}])(?:${pattern})(?![\\p{L}\\p{N}])`, 'gu'), (match) => {
    const index = remaining.findIndex(({ value }) => value === match)
    const [part] = index < 0 ? [] : remaining.splice(index, 1)
    return part ? (current.find(({ key }) => key === part.key)?.value ?? '') : match
  })
  // Remove the spaces and commas around a removed component.
  return changed.replace(/ {2,}/g, ' ').replace(/^[ ,]+|[ ,]+$/gm, '')
}
