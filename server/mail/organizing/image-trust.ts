/*
 * Keeps the senders and domains of a user's image permissions as one document in the private
 * metadata of the Inbox. The base class reads, saves and compares revisions; the code here
 * describes the document and checks its content. `imageTrustRules` runs both on what a save brings
 * in and on what is read back, so it has to accept its own output and leave it as it is.
 */
import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import type { ImageTrustRules } from '../../../shared/mail/organizing.ts'
import { Failure } from '../../lib/failure.ts'
import { type DocumentKind, InboxDocument } from './inbox-document.ts'

const IMAGE_TRUST_NAMESPACE = 'app.tavro.image-trust'
const MAX_ENTRIES = 500
const MAX_SENDER_LENGTH = 320
const MAX_DOMAIN_LENGTH = 253
const SENDER = /^[^\s<>@,;:]+@[^\s<>@,;:]+$/
const LABEL = /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/

/** The senders whose remote images are always loaded, synced between the user's devices. */
export class ImageTrust extends InboxDocument<'rules', ImageTrustRules> {
  protected readonly kind: DocumentKind<'rules', ImageTrustRules> = {
    namespace: IMAGE_TRUST_NAMESPACE,
    content: 'rules',
    fields: ['senders', 'domains'],
    callId: 'image-trust',
    code: 'IMAGE_TRUST',
    name: 'image permissions',
    normalize: imageTrustRules,
    toStored: ({ senders, domains }) => ({ senders, domains }),
    // Leaves out `version`, which is also in the stored document and which `imageTrustRules` would
    // reject as an unknown field.
    fromStored: ({ senders, domains }) => ({ senders, domains }),
    invalid,
  }
}

/** Validates a list of trusted senders and returns it in the form in which it is stored. */
export function imageTrustRules(input: unknown): ImageTrustRules {
  const hasOnlyKnownFields =
    isObject(input) && Object.keys(input).every((field) => field === 'senders' || field === 'domains')
  if (!hasOnlyKnownFields) throw invalid()
  return {
    senders: normalizeList(input.senders, normalizeSender),
    domains: normalizeList(input.domains, normalizeDomain),
  }
}

function normalizeList(entries: unknown, normalize: (entry: unknown) => string | undefined): string[] {
  // The limit counts entries before duplicates are removed, so 501 copies of one address fail.
  if (!Array.isArray(entries) || entries.length > MAX_ENTRIES) throw invalid()
  const checked = entries.map((entry) => {
    const value = normalize(entry)
    if (value === undefined) throw invalid()
    return value
  })
  // Contents are compared as JSON text, so the same entries in another order or with repeats must
  // give the same list.
  return [...new Set(checked)].sort()
}

function normalizeSender(value: unknown): string | undefined {
  if (!isNonEmptyString(value, MAX_SENDER_LENGTH)) return undefined
  const address = value.trim().toLowerCase()
  return SENDER.test(address) && !hasControlCharacters(address) ? address : undefined
}

/** Returns the host name as it is written in URLs. */
function normalizeDomain(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  const name = value.trim().toLowerCase()
  // The URL parser would take these characters as a port, path or user name and drop that part:
  // "shop.test:80" would pass as "shop.test".
  if (!isNonEmptyString(name, MAX_DOMAIN_LENGTH) || /[\s/@:*?#\\]/.test(name)) return undefined
  const host = URL.parse(`https://${name}`)?.hostname
  const labels = host?.split('.') ?? []
  const isValid = labels.length > 1 && labels.every((label) => LABEL.test(label)) && /[^\d.]/.test(host ?? '')
  return isValid ? host : undefined
}

function invalid(): Failure {
  return new Failure(400, 'INVALID_IMAGE_TRUST', 'Choose valid sender addresses and exact domains, up to 500 of each.')
}
