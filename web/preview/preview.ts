import { rasterTypeOf } from '../../shared/lib/image-bytes.ts'
import { isWholeNumber } from '../../shared/lib/json.ts'
import { registeredType } from '../../shared/lib/media-type.ts'

type PreviewKind = 'email' | 'text' | 'image' | 'pdf' | 'audio' | 'video'

export interface PreviewFormat {
  kind: PreviewKind
  formattedMarkdown: boolean
  formattedHtml: boolean
  /** The media type to use for the preview. */
  type: string
  /** The maximum size in bytes. */
  limit: number
}

export interface PreviewableFile {
  name: string
  mediaType: string
  size: number
  kind: string
  downloadable: boolean
}

const PREVIEW_MEDIA_KINDS: Record<string, PreviewKind> = {
  'image/png': 'image',
  'image/jpeg': 'image',
  'image/gif': 'image',
  'image/webp': 'image',
  'application/pdf': 'pdf',
  'audio/mpeg': 'audio',
  'audio/mp4': 'audio',
  'audio/ogg': 'audio',
  // Used by Firefox.
  'application/ogg': 'audio',
  'audio/wav': 'audio',
  'audio/x-wav': 'audio',
  'audio/webm': 'audio',
  'video/mp4': 'video',
  'video/webm': 'video',
  'video/ogg': 'video',
}

/**
 * Invoices and files uploaded with WebDAV often have no specific type. Their content is checked before they are shown.
 */
const MEDIA_NAMES: [RegExp, type: string][] = [
  [/\.pdf$/i, 'application/pdf'],
  [/\.jpe?g$/i, 'image/jpeg'],
  [/\.png$/i, 'image/png'],
  [/\.gif$/i, 'image/gif'],
  [/\.webp$/i, 'image/webp'],
  [/\.mp3$/i, 'audio/mpeg'],
  [/\.m4a$/i, 'audio/mp4'],
  [/\.wav$/i, 'audio/wav'],
  [/\.(?:mp4|m4v)$/i, 'video/mp4'],
  [/\.webm$/i, 'video/webm'],
]

const TEXT_LIMIT = 2_097_152
const MEDIA_LIMIT = 33_554_432

/** SVG images are shown as source text, because they can contain scripts. */
const TEXT_TYPE = /^text\/|^application\/(?:json|xml|xhtml\+xml|javascript)$|^image\/svg\+xml$/
const TEXT_NAME = /\.(?:txt|log|md|markdown|csv|json|xml|html?|svg|css|js|ts|ya?ml|ini)$/i

/** Returns how a file can be previewed, or null if it can't. */
export function previewFormatOf(file: PreviewableFile): PreviewFormat | null {
  if (!file.downloadable || file.kind !== 'file' || !isWholeNumber(file.size)) return null
  const declaredType = registeredType(file.mediaType)
  const isUnknownType =
    ['', 'application/octet-stream'].includes(declaredType) ||
    // Windows uses the type of Excel files for CSV files.
    (declaredType === 'application/vnd.ms-excel' && /\.csv$/i.test(file.name))
  const type = (isUnknownType && MEDIA_NAMES.find(([name]) => name.test(file.name))?.[1]) || declaredType
  const kind = previewKind(type, isUnknownType, file.name)
  if (!kind) return null
  const isText = kind === 'text'
  const hasName = (name: RegExp, ...types: string[]) => types.includes(type) && name.test(file.name)
  return {
    kind,
    formattedHtml:
      isText &&
      (type === 'text/html' || type === 'application/xhtml+xml' || (isUnknownType && /\.html?$/i.test(file.name))),
    formattedMarkdown:
      isText &&
      (type === 'text/markdown' ||
        type === 'text/x-markdown' ||
        hasName(/\.(?:md|markdown)$/i, '', 'application/octet-stream', 'text/plain')),
    type: isText ? 'text/plain' : type,
    limit: isText ? TEXT_LIMIT : MEDIA_LIMIT,
  }
}

function previewKind(type: string, isUnknownType: boolean, name: string): PreviewKind | null {
  if (type === 'message/rfc822' || (isUnknownType && /\.eml$/i.test(name))) return 'email'
  if (Object.hasOwn(PREVIEW_MEDIA_KINDS, type)) return PREVIEW_MEDIA_KINDS[type] ?? null
  return TEXT_TYPE.test(type) || (isUnknownType && TEXT_NAME.test(name)) ? 'text' : null
}

/** Reads a response that must have exactly `size` bytes, and stops if it is longer. */
export async function readPreviewResponse(
  reply: Response,
  size: number,
  limit: number,
  signal?: AbortSignal,
): Promise<Blob> {
  if (!isWholeNumber(size, 0, limit)) throw new Error('This file is too large to preview. Download it instead.')
  const length = reply.headers.get('content-length')
  if (length !== null && (!/^\d+$/.test(length) || Number(length) !== size))
    throw new Error('The file changed or its download was incomplete. Refresh the folder.')
  const chunks: Uint8Array<ArrayBuffer>[] = []
  let total = 0
  const reader = reply.body?.getReader()
  try {
    for (let part = await reader?.read(); part?.value; part = await reader?.read()) {
      signal?.throwIfAborted()
      total += part.value.length
      if (total > size) throw new Error('The file changed or exceeded the preview limit. Refresh the folder.')
      chunks.push(part.value)
    }
  } finally {
    await reader?.cancel().catch(() => {})
  }
  if (total !== size) throw new Error('The preview download was incomplete. Try again.')
  return new Blob(chunks)
}

/**
 * Returns the content with its media type, after checking that it matches. Images may have another format than
 * declared. For text files it also returns the text.
 */
export async function decodePreviewBlob(
  blob: Blob,
  type: string,
  kind: PreviewKind,
): Promise<{ blob: Blob; text?: string }> {
  if (kind === 'email') return { blob }
  if (kind === 'text') return { blob, text: decodeText(new Uint8Array(await blob.arrayBuffer())) }
  const start = new Uint8Array(await blob.slice(0, 32).arrayBuffer())
  const actualType = kind === 'image' ? rasterTypeOf(start) : hasSignature(type, start) && type
  if (!actualType)
    throw new Error('The file contents do not match its preview format. Download it to inspect it safely.')
  return { blob: new Blob([blob], { type: actualType }) }
}

function hasSignature(type: string, start: Uint8Array): boolean {
  return Object.hasOwn(SIGNATURES, type) && SIGNATURES[type]!(String.fromCharCode(...start))
}

const starts =
  (...options: string[]) =>
  (bytes: string) =>
    options.some((option) => bytes.startsWith(option))
const containsAt = (mark: string, offset: number) => (bytes: string) => bytes.startsWith(mark, offset)
const riff = (mark: string) => (bytes: string) => bytes.startsWith('RIFF') && bytes.startsWith(mark, 8)
const webm = starts('\x1a\x45\xdf\xa3')

/** The first bytes of each type, with one character per byte. */
const SIGNATURES: Record<string, (start: string) => boolean> = {
  'application/pdf': starts('%PDF-'),
  'audio/wav': riff('WAVE'),
  'audio/x-wav': riff('WAVE'),
  'audio/ogg': starts('OggS'),
  'application/ogg': starts('OggS'),
  'video/ogg': starts('OggS'),
  'audio/webm': webm,
  'video/webm': webm,
  'audio/mp4': containsAt('ftyp', 4),
  'video/mp4': containsAt('ftyp', 4),
  'audio/mpeg': (start) => start.startsWith('ID3') || /^\xff[\xe0-\xff]/.test(start),
}

/** Control characters that don't occur in text files. */
const BINARY = /[^\P{Cc}\t\n\r\x7f-\x9f]/u

function decodeText(bytes: Uint8Array): string {
  const encoding =
    bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : bytes[0] === 0xfe && bytes[1] === 0xff ? 'utf-16be' : 'utf-8'
  let decoded: string
  try {
    decoded = new TextDecoder(encoding, { fatal: true }).decode(bytes)
  } catch {
    throw new Error('This file is not supported Unicode text. Download it to open in another app.')
  }
  if (BINARY.test(decoded)) throw new Error('This file contains binary data. Download it to open in another app.')
  return decoded
}
