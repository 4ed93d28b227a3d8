import type { JsonObject } from '../lib/json.ts'

export type ContactFileFormat = 'vcard' | 'json'

/**
 * A contact in a file, or the error if it can't be read. If the contact already exists, a vCard is only converted if it
 * `replaces` the existing one.
 */
export type ContactImportRecord = { content: string; replaces?: true } | { card: unknown } | { error: string }

/** A contact that can be imported, or the error if it can't. */
export type ContactPreviewItem =
  | {
      /** JSContact, which the import sends back. Undefined for a vCard that was not converted. */
      card?: JsonObject
      uid: string
      name: string
      email: string
      /** Identifies the import of this contact, so that a repeated request doesn't create a second one. */
      operationId: string
      /** Whether the file contains no uid for it, so that another import might not find this contact. */
      assignedUid: boolean
      /** The contact with the same uid in the selected address book. */
      existing: { id: string; name: string; revision: string } | null
      /** The contact exists only in other address books. The import creates a copy. */
      elsewhere?: true
      error?: undefined
    }
  | { error: string }

export interface ContactImportAction {
  bookId: string
  operationId: string
  /** "replace" overwrites the existing contact that the preview has shown. */
  mode: 'create' | 'replace'
  existing?: { id: string; revision: string }
  card: JsonObject
}

export interface ContactImportResult {
  id: string
  unchanged?: true
  /** The non-standard properties that the mail server has rejected. */
  leftOut?: string[]
}

/**
 * Exports a contact, several contacts or an address book. If none of these is specified, exports all contacts of the
 * account.
 */
export interface ContactExportOptions {
  format: ContactFileFormat
  id?: string
  ids?: string[]
  bookId?: string
  position?: number
  queryState?: string
  state?: string
}

export interface ContactExportPage {
  /** A JSON array of cards, or vCards one after another. */
  text: string
  count: number
  /** The names of contacts that could not be exported. */
  leftOut: string[]
  queryState: string
  state: string
  nextPosition: number | null
}
