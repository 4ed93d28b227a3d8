import type { ProviderEndpoint, ProviderSettings } from '../../../shared/accounts/session.ts'
import { isNonEmptyLine, isNonEmptyString, isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import { readStoredList, writeStored } from '../../lib/browser-storage.ts'

const KEY = 'tavro:other-providers'
const SAVED_PROVIDER_LIMIT = 20
const CERTIFICATE_TEXT_LIMIT = 16_384
const LONGEST_LOGIN = 320

export const IMAP_PORT = 993
export const SMTP_PORT = 465

type Saved = [domain: string, settings: ProviderSettings, address?: string]

/** The domain of a whole address, else nothing. */
export function emailDomain(address: string): string {
  const label = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
  const whole = new RegExp(`^[^\\s<>@,;:"\\\\]+@(${label}(?:\\.${label})+)$`, 'i')
  return whole.exec(address.trim())?.[1]?.toLowerCase() ?? ''
}

/** What was used last for addresses of that domain on this device. */
export function findSavedProvider(domain: string): ProviderSettings | undefined {
  return readSavedProviders().find(([saved]) => saved === domain)?.[1]
}

/** What the provider calls the user of that address. Others of its domain have names of their own. */
export function findSavedLogin(address: string): string {
  const owner = address.trim().toLowerCase()
  return readSavedProviders().find(([, , saved]) => saved === owner)?.[1].login ?? ''
}

/** Keeps what has worked. These are no secrets. */
export function saveProviderSettings(address: string, settings: unknown): void {
  const domain = emailDomain(address)
  if (domain && isProviderSettings(settings))
    saveList([[domain, normalized(settings), address.trim().toLowerCase()], ...othersThan(domain)])
}

export function forgetSavedProvider(domain: string): void {
  saveList(othersThan(domain))
}

export interface ChosenServers {
  imapHost: string
  imapPort?: number
  smtpHost: string
  smtpPort: number
}

/** The settings that the form describes; nothing while they cannot be right. */
export function buildProviderSettings(
  { imapHost, imapPort = IMAP_PORT, smtpHost, smtpPort }: ChosenServers,
  beyond: Pick<ProviderSettings, 'login' | 'network' | 'certificate'> = {},
): ProviderSettings | undefined {
  const host = (typed: string) => typed.trim().toLowerCase().replace(/\.$/, '')
  const settings = {
    imap: { host: host(imapHost), port: imapPort },
    smtp: { host: host(smtpHost), port: smtpPort },
    ...beyond,
  }
  return isProviderSettings(settings) ? normalized(settings) : undefined
}

/** Those of a mail bridge on this computer, which nothing but its certificate can prove. */
export function buildBridgeSettings(
  imap: Omit<ProviderEndpoint, 'host'>,
  smtp: Omit<ProviderEndpoint, 'host'>,
  certificate?: string,
): ProviderSettings | undefined {
  const host = '127.0.0.1'
  const settings = { network: 'loopback', imap: { host, ...imap }, smtp: { host, ...smtp }, certificate }
  return certificate && isProviderSettings(settings) ? normalized(settings) : undefined
}

export function isPortText(typed: string): boolean {
  return /^\d{1,5}$/.test(typed) && isWholeNumber(Number(typed), 1, 65_535)
}

/** The certificate in a file that a server or a bridge has exported, or why there is none. */
export function checkCertificateFile(file: string): { certificate: string } | { problem: string } {
  if (holdsKey(file))
    return {
      problem: 'That is the key file, not the certificate. Choose the certificate file (for Proton Bridge, cert.pem).',
    }
  const [block, ...more] = file.match(/-----BEGIN CERTIFICATE-----[A-Za-z\d+/=\s]+-----END CERTIFICATE-----/g) ?? []
  if (!block || file.length > CERTIFICATE_TEXT_LIMIT)
    return { problem: 'That file is not a certificate. Choose the certificate file your bridge or server exported.' }
  if (more.length > 0 || file.trim() !== block)
    return {
      problem: 'That file holds more than one certificate. Choose the file with only the server’s own certificate.',
    }
  return { certificate: block }
}

function isProviderSettings(value: unknown): value is ProviderSettings {
  if (!isObject(value) || !isEndpoint(value.imap) || !isEndpoint(value.smtp)) return false
  const { login, network, certificate } = value
  if (login !== undefined && !isNonEmptyLine(login, LONGEST_LOGIN)) return false
  if (![undefined, 'private', 'loopback'].includes(network as undefined)) return false
  return certificate === undefined || (isNonEmptyString(certificate, CERTIFICATE_TEXT_LIMIT) && !holdsKey(certificate))
}

function isEndpoint(value: unknown): value is ProviderEndpoint {
  if (!isObject(value)) return false
  const { host, port, security } = value
  const isHost = isNonEmptyString(host, 253) && /^[a-z\d](?:[a-z\d.-]*[a-z\d])?$/.test(host)
  return isHost && isWholeNumber(port, 1, 65_535) && [undefined, 'starttls', 'tls'].includes(security as undefined)
}

function holdsKey(pem: string): boolean {
  return /-----BEGIN [A-Z ]*PRIVATE KEY-----/.test(pem)
}

function normalized({ imap, smtp, login, network, certificate }: ProviderSettings): ProviderSettings {
  const side = ({ host, port, security }: ProviderEndpoint) => ({ host, port, ...(security && { security }) })
  return {
    imap: side(imap),
    smtp: side(smtp),
    ...(login && { login }),
    ...(network && { network, ...(certificate && { certificate }) }),
  }
}

function readSavedProviders(): Saved[] {
  const isPair = (pair: unknown): pair is Saved =>
    Array.isArray(pair) && typeof pair[0] === 'string' && isProviderSettings(pair[1])
  return readStoredList(KEY).filter(isPair).slice(0, SAVED_PROVIDER_LIMIT)
}

function othersThan(domain: string): Saved[] {
  return readSavedProviders().filter(([saved]) => saved !== domain)
}

function saveList(list: Saved[]): void {
  writeStored(KEY, JSON.stringify(list.slice(0, SAVED_PROVIDER_LIMIT)))
}
