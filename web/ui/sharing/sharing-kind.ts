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

/** What is shared, and how its access is spoken of. */
export interface SharingKind {
  /** The part of Tavro that it belongs to. */
  area: string
  title: string
  /** Stands before the name of the shared thing: "Folder". */
  thing: string
  explanation: string
  /** What each right allows. */
  labels: Record<string, string>
  /** Rights that are granted together, where both are offered. */
  linked: { rights: [string, string]; label: string }[]
  /** What somebody new may do unless more is chosen. */
  readRight: string
  presets?: { label: string; rights: string[] }[]
  presetNote?: string
  /** Told while nobody else has access of their own. */
  unshared?: string
  /** Told while an answer is missing. */
  retryNote?: string
  removalNote: string
  /** More to know about this one thing, below the explanation. */
  notes?(detail: ShareDetail): string[]
  /** Why these rights cannot be granted together, or empty. */
  problem?(detail: ShareDetail, rights: ShareRights): string
  /** The failures after which the list has to be looked at anew; after any other the same action can be sent again. */
  reviewCodes: string[]
}

interface RightChoice {
  rights: string[]
  label: string
}

/** One choice for each right that can be granted, and one for those that go together. */
export function rightChoices({ labels, linked }: SharingKind, offered: string[]): RightChoice[] {
  const pairs = linked.filter(({ rights }) => rights.every((right) => offered.includes(right)))
  return offered.flatMap((right) => {
    const pair = pairs.find(({ rights }) => rights.includes(right))
    if (!pair) return [{ rights: [right], label: labels[right] ?? right }]
    return pair.rights[0] === right ? [pair] : []
  })
}

export function rightsText({ labels }: SharingKind, rights: Record<string, boolean>): string {
  const granted = Object.keys(rights).filter((right) => rights[right])
  return granted.map((right) => labels[right] ?? 'Additional server permission').join(', ') || 'No permissions'
}

/** The address, where it says more than the name. */
export function addressOf({ name, email }: SharePerson): string {
  return email === name ? '' : email
}
