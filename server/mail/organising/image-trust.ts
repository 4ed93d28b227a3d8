/*
 * Keeps the senders and domains whose remote images may be shown, as one document in the user's
 * Inbox. Reading, saving and conflicts are handled by the base class; this code supplies the
 * fields and the check that brings input into one form. That form is sorted and free of
 * duplicates, because the base class compares documents as text.
 */
import { isObject, isNonEmptyString } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import type { ImageTrustRules } from '../../../shared/mail/organising.ts'
import { Failure } from '../../lib/failure.ts'
import { type DocumentKind, InboxDocument } from './inbox-document.ts'

const IMAGE_TRUST_NAMESPACE = 'app.tavro.image-trust'
const MOST_ENTRIES = 500
const LONGEST_SENDER = 320
const LONGEST_DOMAIN = 253
const SENDER = /^[^\s<>@,;:]+@[^\s<>@,;:]+$/
/**
 * One part of a host name: 1 to 63 characters, as 1 + 61 + 1, with no hyphen at either end.
 */
const LABEL = /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/

/** Whose remote images are shown, the same on all devices of the user. */
export class ImageTrust extends InboxDocument<'rules', ImageTrustRules> {
  protected readonly kind: DocumentKind<'rules', ImageTrustRules> = {
    namespace: IMAGE_TRUST_NAMESPACE,
    content: 'rules',
    fields: ['senders', 'domains'],
    callId: 'image-trust',
    code: 'IMAGE_TRUST',
    name: 'image permissions',
    canonical: imageTrustRules,
    stored: ({ senders, domains }) => ({ senders, domains }),
    restored: ({ senders, domains }) => ({ senders, domains }),
    invalid,
  }
}

/** Checks an allow-list and gives the form in which it is stored. */
export function imageTrustRules(input: unknown): ImageTrustRules {
  const known = isObject(input) && Object.keys(input).every((field) => field === 'senders' || field === 'domains')
  if (!known) throw invalid()
  return { senders: distinct(input.senders, trustedSender), domains: distinct(input.domains, trustedDomain) }
}

/**
 * Refuses the whole list for one bad entry instead of dropping it silently. The limit counts
 * entries before duplicates go, so 501 equal senders are refused.
 */
function distinct(entries: unknown, canonical: (entry: unknown) => string | undefined): string[] {
  if (!Array.isArray(entries) || entries.length > MOST_ENTRIES) throw invalid()
  const checked = entries.map((entry) => {
    const value = canonical(entry)
    if (value === undefined) throw invalid()
    return value
  })
  return [...new Set(checked)].sort()
}

function trustedSender(value: unknown): string | undefined {
  if (!isNonEmptyString(value, LONGEST_SENDER)) return undefined
  const address = value.trim().toLowerCase()
  return SENDER.test(address) && !hasControlCharacters(address) ? address : undefined
}

/** The host name as a browser would write it in an address. */
function trustedDomain(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  const name = value.trim().toLowerCase()
  // The URL parser would take these characters as port, path or user name and still give a host:
  // "shop.test:80" would pass as "shop.test".
  if (!isNonEmptyString(name, LONGEST_DOMAIN) || /[\s/@:*?#\\]/.test(name)) return undefined
  const host = URL.parse(`https://${name}`)?.hostname
  const labels = host?.split('.') ?? []
  const valid = labels.length > 1 && labels.every((label) => LABEL.test(label)) && /[^\d.]/.test(host ?? '')
  return valid ? host : undefined
}

function invalid(): Failure {
  return new Failure(400, 'INVALID_IMAGE_TRUST', 'Choose valid sender addresses and exact domains, up to 500 of each.')
}
