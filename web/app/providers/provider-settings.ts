import type { ProviderEndpoint, ProviderSettings } from '../../../shared/accounts/session.ts'
import { isNonEmptyLine, isNonEmptyString, isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { readStoredList, writeStored } from '../../lib/browser-storage.ts'

const KEY = 'tavro:other-providers'
const SAVED_PROVIDER_LIMIT = 20
const CERTIFICATE_TEXT_LIMIT = 16_384
const MAX_LOGIN_LENGTH = 320

export const IMAP_PORT = 993
export const SMTP_PORT = 465

type SavedEntry = [domain: string, settings: ProviderSettings, address?: string]

/** Returns the domain of an email address, or an empty string if the address is incomplete. */
export function emailDomain(address: string): string {
  const label = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
  const pattern = new RegExp(`^[^\\s<>@,;:"\\\\]+@(${label}(?:\\.${label})+)$`, 'i')
  return pattern.exec(address.trim())?.[1]?.toLowerCase() ?? ''
}

/** Returns the settings last used on this device for an address of the domain. */
export function findSavedProvider(domain: string): ProviderSettings | undefined {
  return readSavedProviders().find(([saved]) => saved === domain)?.[1]
}

/** Returns the saved user name for an email address. It applies to this address only, not to others of the domain. */
export function findSavedLogin(address: string): string {
  const normalizedAddress = address.trim().toLowerCase()
  return readSavedProviders().find(([, , saved]) => saved === normalizedAddress)?.[1].login ?? ''
}

/** Saves settings after a successful sign-in. They don't contain any secrets. */
export function saveProviderSettings(address: string, settings: unknown): void {
  const domain = emailDomain(address)
  const savedAddress = address.trim().toLowerCase()
  if (domain && isProviderSettings(settings))
    saveList([[domain, normalize(settings), savedAddress], ...entriesExcept(domain)])
  // Without settings, the mailbox has moved to a server in the list.
  else if (readSavedProviders().some(([, , saved]) => saved === savedAddress)) forgetSavedProvider(domain)
}

export function forgetSavedProvider(domain: string): void {
  saveList(entriesExcept(domain))
}

export interface ProviderServers {
  imapHost: string
  imapPort?: number
  smtpHost: string
  smtpPort: number
}

/** Returns the settings for the values in the form, or undefined if they are invalid. */
export function buildProviderSettings(
  { imapHost, imapPort = IMAP_PORT, smtpHost, smtpPort }: ProviderServers,
  options: Pick<ProviderSettings, 'login' | 'network' | 'certificate'> = {},
): ProviderSettings | undefined {
  const host = (input: string) => input.trim().toLowerCase().replace(/\.$/, '')
  const settings = {
    imap: { host: host(imapHost), port: imapPort },
    smtp: { host: host(smtpHost), port: smtpPort },
    ...options,
  }
  return isProviderSettings(settings) ? normalize(settings) : undefined
}

/**
 * Returns the settings for a mail bridge on this computer. The certificate is required, because nothing else can prove
 * the bridge's identity.
 */
export function buildBridgeSettings(
  imap: Omit<ProviderEndpoint, 'host'>,
  smtp: Omit<ProviderEndpoint, 'host'>,
  certificate?: string,
): ProviderSettings | undefined {
  const host = '127.0.0.1'
  const settings = { network: 'loopback', imap: { host, ...imap }, smtp: { host, ...smtp }, certificate }
  return certificate && isProviderSettings(settings) ? normalize(settings) : undefined
}

export function isPortText(input: string): boolean {
  return /^\d{1,5}$/.test(input) && isWholeNumber(Number(input), 1, 65_535)
}

/** Returns the certificate from a file, or a description of what is wrong with the file. */
export function checkCertificateFile(file: string): { certificate: string } | { problem: string } {
  if (containsPrivateKey(file))
    return {
      problem: 'That is the key file, not the certificate. Choose the certificate file (for Proton Bridge, cert.pem).',
    }
  const [certificate, ...others] =
    file.match(/-----BEGIN CERTIFICATE-----[A-Za-z\d+/=\s]+-----END CERTIFICATE-----/g) ?? []
  if (!certificate || file.length > CERTIFICATE_TEXT_LIMIT)
    return { problem: 'That file is not a certificate. Choose the certificate file your bridge or server exported.' }
  if (others.length > 0 || file.trim() !== certificate)
    return {
      problem: 'That file holds more than one certificate. Choose the file with only the server’s own certificate.',
    }
  return { certificate }
}

function isProviderSettings(value: unknown): value is ProviderSettings {
  if (!isObject(value) || !isEndpoint(value.imap) || !isEndpoint(value.smtp)) return false
  const { login, network, certificate } = value
  if (login !== undefined && !isNonEmptyLine(login, MAX_LOGIN_LENGTH)) return false
  if (![undefined, 'private', 'loopback'].includes(network as undefined)) return false
  return (
    certificate === undefined ||
    (isNonEmptyString(certificate, CERTIFICATE_TEXT_LIMIT) && !containsPrivateKey(certificate))
  )
}

function isEndpoint(value: unknown): value is ProviderEndpoint {
  if (!isObject(value)) return false
  const { host, port, security } = value
  const isHost = isNonEmptyString(host, 253) && /^[a-z\d](?:[a-z\d.-]*[a-z\d])?$/.test(host)
  return isHost && isWholeNumber(port, 1, 65_535) && [undefined, 'starttls', 'tls'].includes(security as undefined)
}

function containsPrivateKey(pem: string): boolean {
  return /-----BEGIN [A-Z ]*PRIVATE KEY-----/.test(pem)
}

function normalize({ imap, smtp, login, network, certificate }: ProviderSettings): ProviderSettings {
  const normalizeEndpoint = ({ host, port, security }: ProviderEndpoint) => ({
    host,
    port,
    ...(security && { security }),
  })
  return {
    imap: normalizeEndpoint(imap),
    smtp: normalizeEndpoint(smtp),
    ...(login && { login }),
    ...(network && { network, ...(certificate && { certificate }) }),
  }
}

function readSavedProviders(): SavedEntry[] {
  const isEntry = (entry: unknown): entry is SavedEntry =>
    Array.isArray(entry) && typeof entry[0] === 'string' && isProviderSettings(entry[1])
  return readStoredList(KEY).filter(isEntry).slice(0, SAVED_PROVIDER_LIMIT)
}

function entriesExcept(domain: string): SavedEntry[] {
  return readSavedProviders().filter(([saved]) => saved !== domain)
}

function saveList(list: SavedEntry[]): void {
  writeStored(KEY, JSON.stringify(list.slice(0, SAVED_PROVIDER_LIMIT)))
}
