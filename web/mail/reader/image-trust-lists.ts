/*
 * Keeps the permissions for remote images in browser storage and checks the ones that a server
 * returns. Senders and domains have a storage key each, shared by all accounts; an entry is the
 * JSON text of a scope and a value, and reading filters by scope. Setting a permission normalizes
 * it, replaces an equal entry, stores the list and then fires a window event. Failed writes are
 * reported as false, while an invalid server response throws.
 */
import { isObject } from '../../../shared/lib/json.ts'
import type { ImageTrustDocument, ImageTrustRules } from '../../../shared/mail/organizing.ts'
import { readStoredList, writeStored } from '../../lib/browser-storage.ts'

/**
 * The senders and domains that may load remote images on this device. Also validates the lists that the mail server
 * stores.
 */
const SENDERS = 'tavro.remote-images.v1'
const DOMAINS = 'tavro.remote-image-domains.v1'
export const IMAGE_TRUST_KEYS = [SENDERS, DOMAINS]
export const IMAGE_TRUST_CHANGED = 'tavro-image-preferences-changed'

/**
 * In storage this limits a whole list across all accounts, so 500 new senders of one account push
 * out the older ones of another. In a server response it limits each of the two lists.
 */
const MAX_RULES = 500
const MAX_SENDER_LENGTH = 320
const MAX_DOMAIN_LENGTH = 253

function imageTrustEntry(scope: string, value: string): string {
  return JSON.stringify([scope, value.trim().toLowerCase()])
}

function readImageTrustList(key: string): string[] {
  return readStoredList(key)
    .filter((entry) => typeof entry === 'string')
    .slice(-MAX_RULES)
}

function writeImageTrustList(key: string, scope: string, value: string, allow: boolean): boolean {
  const entry = imageTrustEntry(scope, value)
  // Removing the entry first moves a renewed permission to the end, where it is dropped last. With
  // `allow` false, the removal is all that happens.
  const others = readImageTrustList(key).filter((other) => other !== entry)
  if (!storeList(key, allow ? [...others, entry] : others)) return false
  // The browser's own `storage` event doesn't reach the window that made the change, so listeners
  // here need this one.
  window.dispatchEvent(new Event(IMAGE_TRUST_CHANGED))
  return true
}

export function setSenderImageTrust(scope: string, sender: string, allow: boolean): boolean {
  return isSender(sender) && writeImageTrustList(SENDERS, scope, sender, allow)
}

export function setDomainImageTrust(scope: string, name: string, allow: boolean): boolean {
  const domain = normalizeImageDomain(name)
  return domain !== null && writeImageTrustList(DOMAINS, scope, domain, allow)
}

/**
 * Removes the permissions of an account from this device, without notifying anyone: the list on the server replaces
 * them.
 */
export function clearImageTrust(scope: string): boolean {
  // `every` stops at the first list that can't be stored, so after a false result the other list
  // may still be unchanged or already cleared.
  return IMAGE_TRUST_KEYS.every((key) => {
    const others = readImageTrustList(key).filter((entry) => {
      const parsed = parseEntry(entry)
      // Entries that can't be parsed are dropped too, as they belong to no account.
      return parsed && parsed.scope !== scope
    })
    return storeList(key, others)
  })
}

export function imageTrustRulesOf(scope: string): ImageTrustRules {
  const values = (key: string) => {
    const entries = readImageTrustList(key).map(parseEntry)
    return [...new Set(entries.flatMap((entry) => (entry?.scope === scope ? [entry.value] : [])))].sort()
  }
  return { senders: values(SENDERS), domains: values(DOMAINS).filter(isImageDomain) }
}

/** Returns the host name that a permission is for, or null if it is invalid. */
export function normalizeImageDomain(value: string): string | null {
  const name = value.trim().toLowerCase()
  if (!name || name.length > MAX_DOMAIN_LENGTH || /[\s/@:*?#\\]/.test(name)) return null
  const host = URL.parse(`https://${name}`)?.hostname ?? ''
  const labels = host.split('.')
  const isValid = labels.every((label) => /^(?!-)[a-z\d-]{1,63}(?<!-)$/.test(label))
  return isValid && labels.length > 1 && host.length <= MAX_DOMAIN_LENGTH && !/^[\d.]+$/.test(host) ? host : null
}

export function domainOfAddress(address: string): string | null {
  // The last `@` counts, because a quoted local part may contain one, and something must precede
  // it.
  const at = address.lastIndexOf('@')
  return at > 0 ? normalizeImageDomain(address.slice(at + 1)) : null
}

export function validateImageTrust(response: unknown): ImageTrustDocument {
  if (!isImageTrust(response)) throw new Error('The server returned invalid image permissions.')
  return response
}

function isImageTrust(response: unknown): response is ImageTrustDocument {
  if (!isObject(response) || typeof response.revision !== 'string' || !/^[\da-f]{64}$/.test(response.revision))
    return false
  const { rules } = response
  // Null is valid and means that the server holds no list, which differs from a list without
  // entries.
  if (rules === null) return true
  return (
    isObject(rules) &&
    isList(rules.senders, (sender) => sender.length <= MAX_SENDER_LENGTH && sender.includes('@')) &&
    isList(rules.domains, isImageDomain)
  )
}

function isList(value: unknown, allowed: (entry: string) => boolean): boolean {
  return (
    Array.isArray(value) &&
    value.length <= MAX_RULES &&
    value.every((each) => typeof each === 'string' && allowed(each))
  )
}

function isSender(sender: string): boolean {
  return sender.trim() !== '' && sender.length <= MAX_SENDER_LENGTH
}

function isImageDomain(name: string): boolean {
  // Accepts a name just in its normalized form, so `News.example.org` is rejected here although it
  // could be normalized.
  return normalizeImageDomain(name) === name
}

function parseEntry(entry: string): { scope: string; value: string } | null {
  try {
    // JSON that is not an array, such as `null` or `5`, makes the destructuring throw, and the
    // catch handles it like broken JSON.
    const [scope, value]: unknown[] = JSON.parse(entry)
    return typeof scope === 'string' && typeof value === 'string' ? { scope, value } : null
  } catch {
    return null
  }
}

function storeList(key: string, entries: string[]): boolean {
  // Cuts from the front, where the oldest entries are: 500 entries plus a new one lose the first.
  return writeStored(key, JSON.stringify(entries.slice(-MAX_RULES)))
}
