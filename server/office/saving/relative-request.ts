/*
 * Turns the headers of a Save As request into a checked OfficeRelativeRequest and answers
 * malformed ones with one common failure. Names pass through officeHeaderName, which limits the
 * raw header, decodes it and normalizes the result. The code that plans and creates the copy also
 * uses splitName, so all of them agree on where an extension begins.
 */
import type { IncomingHttpHeaders } from 'node:http'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { Failure } from '../../lib/failure.ts'
import { declaredLength } from './office-body.ts'
import { decodeUtf7 } from './utf7.ts'

const MAX_HEADER_LENGTH = 8192

/** How an editor wants to save a copy (`PutRelativeFile` in WOPI). */
export interface OfficeRelativeRequest {
  /** Only a suggested name may be changed. */
  mode: 'specific' | 'suggested'
  name: string
  overwrite: boolean
  /** In bytes, if the editor reports it. */
  size?: number
}

export function officeRelativeRequest(headers: IncomingHttpHeaders, sourceName: string): OfficeRelativeRequest {
  const {
    'x-wopi-relativetarget': specific,
    'x-wopi-suggestedtarget': suggested,
    'x-wopi-overwriterelativetarget': overwrite,
    'x-wopi-size': size,
  } = headers
  // Exactly one of the two target headers must be present. With both or neither, the comparison is
  // true and the request is refused.
  if ((specific === undefined) === (suggested === undefined)) throw invalidName()
  const sizeField = size === undefined ? {} : { size: parseSize(size) }
  if (suggested !== undefined) {
    const suggestion = officeHeaderName(suggested)
    const name = suggestion.startsWith('.') ? splitName(sourceName).stem + suggestion : suggestion
    return { mode: 'suggested', name, overwrite: false, ...sizeField }
  }
  // Reached only for a specific name. With a suggestion, the overwrite header is ignored, whatever
  // it contains.
  if (overwrite !== undefined && overwrite !== 'true' && overwrite !== 'false') throw invalidName()
  return { mode: 'specific', name: officeHeaderName(specific), overwrite: overwrite === 'true', ...sizeField }
}

export function officeHeaderName(value: unknown): string {
  const isHeader = typeof value === 'string' && value.length <= MAX_HEADER_LENGTH && /^[ -~]+$/.test(value)
  const name = isHeader ? decodeUtf7(value) : undefined
  // Lone surrogates and control characters are refused. Normalizing then composes letters, so "E"
  // followed by U+0301 becomes the single character "É".
  if (name?.isWellFormed() && !hasControlCharacters(name)) return name.normalize()
  throw invalidName()
}

/** The extension includes the dot. A name like ".profile" has none. */
export function splitName(name: string): { stem: string; extension: string } {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? { stem: name.slice(0, dot), extension: name.slice(dot) } : { stem: name, extension: '' }
}

function parseSize(value: unknown): number {
  try {
    return declaredLength(String(value))
  } catch {
    throw invalidName()
  }
}

function invalidName(): Failure {
  return new Failure(400, 'OFFICE_RELATIVE_INVALID', 'Choose a valid name for the new document.')
}
