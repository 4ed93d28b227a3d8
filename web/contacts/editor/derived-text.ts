import {
  type ContactComponent,
  type ContactStructure,
  componentText,
  nameKinds,
} from '../../../shared/contacts/contact-structures.ts'

/** A name or an address as it was stored: its text, and the parts that other programs go by. */
export interface WrittenText {
  text: string
  structure: ContactStructure
}

/** The text of changed parts. What it says of its own stays: "Mum", or "Ann Fox (chess)". */
export function followingText({ text, structure: before }: WrittenText, after: ContactStructure, texts: Texts): string {
  const usual = texts(before).indexOf(text)
  return usual < 0 ? withParts(text, before.components, after.components) : texts(after)[usual]!
}

/** Whether a text says more than its parts, and so has to be edited by itself. */
export function isOwnText({ text, structure }: WrittenText, texts: Texts): boolean {
  const { components } = structure
  if (components.length === 0) return true
  return !texts(structure).includes(text) && /[\p{L}\p{N}]/u.test(withParts(text, components, []))
}

/** The ways in which a text can be made of its parts. */
type Texts = (structure: ContactStructure) => string[]

/** In their order, in the one in which a name is spoken, or, as in Japanese, without anything between them. */
export function nameTexts({ components, ordered, separator }: ContactStructure): string[] {
  const filled = components.filter(({ value }) => value !== '')
  const spoken = filled.filter(({ kind }) => kind !== 'separator').toSorted((a, b) => rankOf(a) - rankOf(b))
  return [componentText(filled, ordered ? separator : ' '), componentText(spoken), componentText(filled, '')]
}

export function addressTexts(structure: ContactStructure): string[] {
  return [addressText(structure), componentText(structure.components, '')]
}

export function addressText({ components, ordered, separator }: ContactStructure): string {
  return componentText(components, ordered ? separator : ', ')
}

export function rankOf({ kind }: Pick<ContactComponent, 'kind'>): number {
  const rank = nameKinds.findIndex((one) => one.kind === kind)
  return rank < 0 ? nameKinds.length : rank
}

/** The text with what each part says now in the place of what it said. */
function withParts(text: string, before: ContactComponent[], after: ContactComponent[]): string {
  const waiting = before.filter(({ kind, value }) => kind !== 'separator' && value.trim() !== '')
  if (waiting.length === 0) return text
  const values = waiting.map(({ value }) => value).sort((a, b) => b.length - a.length)
  const words = values.map(RegExp.escape).join('|')
  const changed = text.replace(new RegExp(`(?<![\\p{L}\\p{N}])(?:${words})(?![\\p{L}\\p{N}])`, 'gu'), (found) => {
    const index = waiting.findIndex(({ value }) => value === found)
    const [part] = index < 0 ? [] : waiting.splice(index, 1)
    return part ? (after.find(({ key }) => key === part.key)?.value ?? '') : found
  })
  // What was between a part that is gone and its neighbour.
  return changed.replace(/ {2,}/g, ' ').replace(/^[ ,]+|[ ,]+$/gm, '')
}
