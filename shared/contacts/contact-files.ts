import type { JsonObject } from '../lib/json.ts'

export type ContactFileFormat = 'vcard' | 'json'

/**
 * One contact of a file, before anybody has looked at it, or why it cannot be read. A vCard whose contact exists already
 * is only read when it `replaces` that.
 */
export type ContactImportRecord = { content: string; replaces?: true } | { card: unknown } | { error: string }

/** A contact that can be imported, or why it cannot. */
export type ContactPreviewItem =
  | {
      /** JSContact; the import sends it back. Left out for a vCard that was not read. */
      card?: JsonObject
      uid: string
      name: string
      email: string
      /** Made once for the import of this contact: whoever repeats it makes no second one. */
      operationId: string
      /** The file named none, so that importing it again would not find this one. */
      assignedUid: boolean
      /** The contact with the same uid in the chosen address book. */
      existing: { id: string; name: string; revision: string } | null
      /** Only other address books have it: an import makes a copy, as other programs do. */
      elsewhere?: true
      error?: undefined
    }
  | { error: string }

export interface ContactImportAction {
  bookId: string
  operationId: string
  /** "replace" overwrites the contact that the preview has shown. */
  mode: 'create' | 'replace'
  existing?: { id: string; revision: string }
  card: JsonObject
}

export interface ContactImportResult {
  id: string
  unchanged?: true
  /** What the mail server would not keep of the contact: names of fields that only one program knows. */
  leftOut?: string[]
}

/** One contact, some, an address book, or with none of them all of the account. */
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
  /** JSON: a list of cards; vCard: one card after the other. */
  text: string
  count: number
  /** The names of contacts that could not be written. */
  leftOut: string[]
  queryState: string
  state: string
  nextPosition: number | null
}
