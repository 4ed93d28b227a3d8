import type {
  ShareAction,
  ShareDetail,
  SharePeople,
  SharePerson,
  ShareResult,
  ShareRights,
} from '../../../shared/accounts/sharing.ts'

export interface SharingSource {
  load(id: string, signal?: AbortSignal): Promise<ShareDetail>
  people(id: string, query: string, signal?: AbortSignal): Promise<SharePeople>
  save(action: ShareAction): Promise<ShareResult>
}

/** A kind of shared item, with the texts for its permissions. */
export interface SharingKind {
  /** The section that it belongs to. */
  area: string
  title: string
  /** The label of the item's name: "Folder". */
  itemLabel: string
  explanation: string
  /** The description of each right. */
  labels: Record<string, string>
  /** Rights that are granted together if both are available. */
  linked: { rights: [string, string]; label: string }[]
  /** The right that new people get by default. */
  readRight: string
  presets?: { label: string; rights: string[] }[]
  presetNote?: string
  /** Shown while the item isn't shared with anybody. */
  unshared?: string
  /** Shown while the outcome of a change is unknown. */
  retryNote?: string
  removalNote: string
  /** More notes about the item, below the explanation. */
  notes?(detail: ShareDetail): string[]
  /** Returns why these rights can't be combined, or an empty text. */
  problem?(detail: ShareDetail, rights: ShareRights): string
  /**
   * The error codes after which the permissions have to be reviewed again. After other errors the same action can be
   * sent again.
   */
  reviewCodes: string[]
}

interface RightChoice {
  rights: string[]
  label: string
}

/** Returns one option for each available right, and a single one for linked rights. */
export function rightChoices({ labels, linked }: SharingKind, availableRights: string[]): RightChoice[] {
  const pairs = linked.filter(({ rights }) => rights.every((right) => availableRights.includes(right)))
  return availableRights.flatMap((right) => {
    const pair = pairs.find(({ rights }) => rights.includes(right))
    if (!pair) return [{ rights: [right], label: labels[right] ?? right }]
    return pair.rights[0] === right ? [pair] : []
  })
}

export function rightsText({ labels }: SharingKind, rights: Record<string, boolean>): string {
  const granted = Object.keys(rights).filter((right) => rights[right])
  return granted.map((right) => labels[right] ?? 'Additional server permission').join(', ') || 'No permissions'
}

/** Returns the address, unless it is the same as the name. */
export function addressOf({ name, email }: SharePerson): string {
  return email === name ? '' : email
}
