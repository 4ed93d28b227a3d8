import { hash } from 'node:crypto'

/**
 * The ids that the bridge gives out name places at the IMAP server, so they stay the same after a restart and nothing
 * has to be kept. A message that moves gets another one.
 */

/** Folders with longer paths are not offered at all. */
const LONGEST_PATH = 600
const LONGEST_ID = 1024
/** Levels of a message's parts, and digits of each number. */
const PART = /^\d{1,4}(?:\.\d{1,4}){0,19}$/

/** Where a message lies. */
export interface Place {
  path: string
  uidValidity: number
  uid: number
}

type ThreadPlace = ({ kind: 'single' } & Place) | { kind: 'native'; path: string; key: string }
type BlobPlace =
  { kind: 'upload'; token: string } | ({ kind: 'message' } & Place) | ({ kind: 'part'; part: string } & Place)

export function accountId(serverId: string, username: string): string {
  return `a${hash('sha256', JSON.stringify([serverId, username.toLowerCase()])).slice(0, 24)}`
}

export function isNameablePath(path: string): boolean {
  return path !== '' && Buffer.byteLength(path) <= LONGEST_PATH
}

export function mailboxId(path: string): string {
  return `b${encoded(path)}`
}

export function emailId(place: Place): string {
  return `e${coordinates(place)}`
}

/** Of a conversation that is one message. */
export function threadId(place: Place): string {
  return `t${coordinates(place)}`
}

/** Of a conversation that the provider knows by a number of its own. */
export function nativeThreadId(path: string, key: string): string {
  return `g${encoded(path)}.${key}`
}

export function messageBlobId(place: Place): string {
  return `m${coordinates(place)}`
}

/** `part` is a section such as "1.2". */
export function partBlobId(place: Place, part: string): string {
  return `p${coordinates(place)}.${part.replaceAll('.', '-')}`
}

/** `token` is 32 hexadecimal digits. */
export function uploadBlobId(token: string): string {
  return `u${token}`
}

/** The readers give nothing for what none of the above has made. */
export function mailboxPath(id: unknown): string | undefined {
  const [path, ...more] = stepsOf(id, 'b') ?? []
  return path !== undefined && more.length === 0 ? decoded(path) : undefined
}

export function parseEmailId(id: unknown): Place | undefined {
  return placeOf(stepsOf(id, 'e'))
}

export function parseThreadId(id: unknown): ThreadPlace | undefined {
  const place = placeOf(stepsOf(id, 't'))
  if (place) return { kind: 'single', ...place }
  const [encodedPath = '', key = '', ...more] = stepsOf(id, 'g') ?? []
  const path = decoded(encodedPath)
  return path !== undefined && /^\d{1,24}$/.test(key) && more.length === 0 ? { kind: 'native', path, key } : undefined
}

export function parseBlobId(id: unknown): BlobPlace | undefined {
  const token = stepsOf(id, 'u')?.join('.') ?? ''
  if (/^[\da-f]{32}$/.test(token)) return { kind: 'upload', token }
  const message = placeOf(stepsOf(id, 'm'))
  if (message) return { kind: 'message', ...message }
  const steps = stepsOf(id, 'p') ?? []
  const part = steps.pop()?.replaceAll('-', '.') ?? ''
  const place = placeOf(steps)
  return place && PART.test(part) ? { kind: 'part', part, ...place } : undefined
}

function coordinates({ path, uidValidity, uid }: Place): string {
  return [encoded(path), uidValidity.toString(36), uid.toString(36)].join('.')
}

function encoded(path: string): string {
  return Buffer.from(path).toString('base64url')
}

function stepsOf(id: unknown, kind: string): string[] | undefined {
  return typeof id === 'string' && id.length <= LONGEST_ID && id.startsWith(kind) ? id.slice(1).split('.') : undefined
}

function placeOf([encodedPath = '', validity = '', number = '', ...more]: string[] = []): Place | undefined {
  const path = decoded(encodedPath)
  const uidValidity = wholeNumber(validity)
  const uid = wholeNumber(number)
  if (path === undefined || uidValidity === undefined || !uid || more.length > 0) return undefined
  return { path, uidValidity, uid }
}

/** One place has one id: what would be written otherwise is none. */
function decoded(text: string): string | undefined {
  const path = Buffer.from(text, 'base64url').toString()
  return isNameablePath(path) && encoded(path) === text ? path : undefined
}

function wholeNumber(text: string): number | undefined {
  const value = Number.parseInt(text, 36)
  return Number.isSafeInteger(value) && value >= 0 && value.toString(36) === text ? value : undefined
}
