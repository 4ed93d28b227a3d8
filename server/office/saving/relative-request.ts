import type { IncomingHttpHeaders } from 'node:http'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'
import { declaredLength } from './office-body.ts'
import { decodeUtf7 } from './utf7.ts'

const LONGEST_HEADER = 8192

/** What somebody wants a further document to be called. */
export interface OfficeRelativeRequest {
  /** Only a suggested name may become another one. */
  mode: 'specific' | 'suggested'
  name: string
  overwrite: boolean
  /** In bytes, when the editor tells it. */
  size?: number
}

export function officeRelativeRequest(headers: IncomingHttpHeaders, sourceName: string): OfficeRelativeRequest {
  const {
    'x-wopi-relativetarget': specific,
    'x-wopi-suggestedtarget': suggested,
    'x-wopi-overwriterelativetarget': overwrite,
    'x-wopi-size': size,
  } = headers
  if ((specific === undefined) === (suggested === undefined)) throw invalidName()
  const measured = size === undefined ? {} : { size: sizeOf(size) }
  if (suggested !== undefined) {
    const wish = officeHeaderName(suggested)
    const name = wish.startsWith('.') ? splitName(sourceName).stem + wish : wish
    return { mode: 'suggested', name, overwrite: false, ...measured }
  }
  if (overwrite !== undefined && overwrite !== 'true' && overwrite !== 'false') throw invalidName()
  return { mode: 'specific', name: officeHeaderName(specific), overwrite: overwrite === 'true', ...measured }
}

export function officeHeaderName(value: unknown): string {
  const isHeader = typeof value === 'string' && value.length <= LONGEST_HEADER && /^[ -~]+$/.test(value)
  const name = isHeader ? decodeUtf7(value) : undefined
  if (name?.isWellFormed() && !hasControlCharacters(name)) return name.normalize()
  throw invalidName()
}

/** The extension begins with its dot; a name that only begins with a dot has none. */
export function splitName(name: string): { stem: string; extension: string } {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? { stem: name.slice(0, dot), extension: name.slice(dot) } : { stem: name, extension: '' }
}

function sizeOf(value: unknown): number {
  try {
    return declaredLength(String(value))
  } catch {
    throw invalidName()
  }
}

function invalidName(): Failure {
  return new Failure(400, 'OFFICE_RELATIVE_INVALID', 'Choose a valid name for the new document.')
}
