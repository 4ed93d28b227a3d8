/** The kinds of name components, in the order of a written full name. The editor's menu has the same order. */
export const nameKinds = [
  { kind: 'title', label: 'Prefix' },
  { kind: 'given', label: 'First name' },
  { kind: 'given2', label: 'Middle name' },
  { kind: 'surname', label: 'Last name' },
  { kind: 'surname2', label: 'Second last name' },
  { kind: 'generation', label: 'Suffix' },
  { kind: 'credential', label: 'Qualifications' },
  { kind: 'separator', label: 'Separator' },
] as const

export const addressKinds = [
  { kind: 'number', label: 'Street number' },
  { kind: 'name', label: 'Street name' },
  { kind: 'apartment', label: 'Apartment / unit' },
  { kind: 'room', label: 'Room / suite' },
  { kind: 'floor', label: 'Floor' },
  { kind: 'building', label: 'Building' },
  { kind: 'block', label: 'Block' },
  { kind: 'subdistrict', label: 'Subdistrict' },
  { kind: 'district', label: 'District' },
  { kind: 'locality', label: 'City / locality' },
  { kind: 'region', label: 'State / region' },
  { kind: 'postcode', label: 'Postal code' },
  { kind: 'country', label: 'Country' },
  { kind: 'direction', label: 'Direction' },
  { kind: 'landmark', label: 'Landmark' },
  { kind: 'postOfficeBox', label: 'PO box' },
  { kind: 'separator', label: 'Separator' },
] as const

export const addressContexts = [
  { context: 'private', label: 'Personal' },
  { context: 'work', label: 'Work' },
  { context: 'billing', label: 'Billing' },
  { context: 'delivery', label: 'Delivery' },
] as const

export interface ContactComponent {
  /** Identifies the component in lists of the page. */
  key: string
  /** The index in the stored list. Null if the component was added. */
  sourceIndex: number | null
  kind: string
  value: string
}

/** A name or an address with its components. */
export interface ContactStructure {
  components: ContactComponent[]
  /** Whether the components are in the order in which they are displayed. */
  ordered: boolean
  /** The text between two components without a component of the kind "separator" between them. */
  separator: string
}

export interface ContactPostalAddress extends ContactStructure {
  id: string
  full: string
  coordinates: string
  timeZone: string
  countryCode: string
  contexts: string[]
}

/** Whether a name is Chinese, Japanese or Korean. Names in Katakana come from abroad and keep their order. */
export function isFamilyNameFirst(name: string): boolean {
  return /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Hangul}]/u.test(name)
}

/** Joins the components to a text. */
export function componentText(components: Pick<ContactComponent, 'kind' | 'value'>[], separator = ' '): string {
  return components.reduce((text, { kind, value }, index) => {
    const before = components[index - 1]
    const isJoined = before && before.kind !== 'separator' && kind !== 'separator'
    return text + (isJoined ? separator : '') + value
  }, '')
}
