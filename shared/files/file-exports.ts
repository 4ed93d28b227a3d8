import type { ExportTicket } from '../mail/mail-transfer.ts'

/** `count` and `bytes` are of its files alone. */
export interface FileExportTicket extends ExportTicket {
  folders: number
  /** Entries that got a name in the archive which is not their own. */
  renamed: number
}

export interface FileExportResponses {
  'file-export-prepare': FileExportTicket
  'file-export': undefined
}

export interface FileExportRequests {
  'file-export-prepare': { accountId: string; ids: string[] }
}
