import type { ExportTicket } from '../mail/mail-transfer.ts'

/** A prepared archive. `count` and `bytes` only include its files. */
export interface FileExportTicket extends ExportTicket {
  folders: number
  /** The number of entries that have a different name in the archive. */
  renamed: number
}

export interface FileExportResponses {
  'file-export-prepare': FileExportTicket
  'file-export': undefined
}

export interface FileExportRequests {
  'file-export-prepare': { accountId: string; ids: string[] }
}
