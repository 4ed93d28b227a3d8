import { hash } from 'node:crypto'

/**
 * The bridge's ids contain the place of an object at the IMAP server. So they stay valid after a restart, and nothing
 * has to be stored. Until a restart, a message also keeps its id when it is moved (see `MovedMessages`).
 */

/** Folders with longer paths are ignored. */
const MAX_PATH_BYTES = 600
const MAX_ID_LENGTH = 1024
/** Up to 20 levels of parts, with numbers of up to four digits. */
const PART_ID = /^\d{1,4}(?:\.\d{1,4}){0,19}$/

/** The place of a message on the IMAP server. */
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

export function isSupportedPath(path: string): boolean {
  return path !== '' && Buffer.byteLength(path) <= MAX_PATH_BYTES
}

export function mailboxId(path: string): string {
  return `b${encode(path)}`
}

export function emailId(place: Place): string {
  return `e${encodePlace(place)}`
}

/** The id of a conversation that consists of one message. */
export function threadId(place: Place): string {
  return `t${encodePlace(place)}`
}

/** The id of a conversation that the provider identifies by a number. */
export function nativeThreadId(path: string, key: string): string {
  return `g${encode(path)}.${key}`
}

export function messageBlobId(place: Place): string {
  return `m${encodePlace(place)}`
}

/** `part` is a section number such as "1.2". */
export function partBlobId(place: Place, part: string): string {
  return `p${encodePlace(place)}.${part.replaceAll('.', '-')}`
}

/** `token` is 32 hexadecimal digits. */
export function uploadBlobId(token: string): string {
  return `u${token}`
}

/** This and the following functions return undefined for an invalid id. */
export function mailboxPath(id: unknown): string | undefined {
  const [path, ...more] = segmentsOf(id, 'b') ?? []
  return path !== undefined && more.length === 0 ? decodePath(path) : undefined
}

export function parseEmailId(id: unknown): Place | undefined {
  return parsePlace(segmentsOf(id, 'e'))
}

export function parseThreadId(id: unknown): ThreadPlace | undefined {
  const place = parsePlace(segmentsOf(id, 't'))
  if (place) return { kind: 'single', ...place }
  const [encodedPath = '', key = '', ...more] = segmentsOf(id, 'g') ?? []
  const path = decodePath(encodedPath)
  return path !== undefined && /^\d{1,24}$/.test(key) && more.length === 0 ? { kind: 'native', path, key } : undefined
}

export function parseBlobId(id: unknown): BlobPlace | undefined {
  const token = segmentsOf(id, 'u')?.join('.') ?? ''
  if (/^[\da-f]{32}$/.test(token)) return { kind: 'upload', token }
  const message = parsePlace(segmentsOf(id, 'm'))
  if (message) return { kind: 'message', ...message }
  const segments = segmentsOf(id, 'p') ?? []
  const part = segments.pop()?.replaceAll('-', '.') ?? ''
  const place = parsePlace(segments)
  return place && PART_ID.test(part) ? { kind: 'part', part, ...place } : undefined
}

function encodePlace({ path, uidValidity, uid }: Place): string {
  return [encode(path), uidValidity.toString(36), uid.toString(36)].join('.')
}

function encode(path: string): string {
  return Buffer.from(path).toString('base64url')
}

function segmentsOf(id: unknown, kind: string): string[] | undefined {
  return typeof id === 'string' && id.length <= MAX_ID_LENGTH && id.startsWith(kind)
    ? id.slice(1).split('.')
    : undefined
}

function parsePlace([encodedPath = '', uidValidityText = '', uidText = '', ...more]: string[] = []): Place | undefined {
  const path = decodePath(encodedPath)
  const uidValidity = parseNumber(uidValidityText)
  const uid = parseNumber(uidText)
  if (path === undefined || uidValidity === undefined || !uid || more.length > 0) return undefined
  return { path, uidValidity, uid }
}

/** Rejects other encodings of the same path, so that each place has exactly one id. */
function decodePath(text: string): string | undefined {
  const path = Buffer.from(text, 'base64url').toString()
  return isSupportedPath(path) && encode(path) === text ? path : undefined
}

function parseNumber(text: string): number | undefined {
  const value = Number.parseInt(text, 36)
  return Number.isSafeInteger(value) && value >= 0 && value.toString(36) === text ? value : undefined
}
