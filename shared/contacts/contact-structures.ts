/** The parts of a name, in the order to offer them. */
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

/** What an address is for. */
export const addressContexts = [
  { context: 'private', label: 'Personal' },
  { context: 'work', label: 'Work' },
  { context: 'billing', label: 'Billing' },
  { context: 'delivery', label: 'Delivery' },
] as const

export interface ContactComponent {
  /** For the page's lists. */
  key: string
  /** Where it stands in the stored list; null for one that was added. */
  sourceIndex: number | null
  kind: string
  value: string
}

/** A name or an address in parts. */
export interface ContactStructure {
  components: ContactComponent[]
  /** Whether the parts stand in the order to write them in. */
  ordered: boolean
  /** What stands between two parts unless a separator does. */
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

/** The parts in one text. */
export function componentText(components: Pick<ContactComponent, 'kind' | 'value'>[], separator = ' '): string {
  return components.reduce((text, { kind, value }, index) => {
    const before = components[index - 1]
    const isJoined = before && before.kind !== 'separator' && kind !== 'separator'
    return text + (isJoined ? separator : '') + value
  }, '')
}
