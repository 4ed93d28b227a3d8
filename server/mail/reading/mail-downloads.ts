import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import { isPartId } from '../../../shared/mail/mail-body-files.ts'
import type { OpenDownload } from '../../http/send-download.ts'
import { openBlob, type StoredBlob } from '../../jmap/blobs.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import { downloadRange, type RangeHeaders } from '../../jmap/download-ranges.ts'
import { isId } from '../../jmap/ids.ts'
import { trustedUrl } from '../../jmap/protocol.ts'
import { downloadFromBuffer } from '../../jmap/stream-download.ts'
import { blobUrl, downloadTemplate } from '../../jmap/url-template.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'
import {
  MESSAGE_FILE_PROPERTIES,
  messageFile,
  PART_FILE_PROPERTIES,
  partFile,
  type StoredFile,
} from './stored-files.ts'

interface MailDownloadInfo extends StoredBlob {
  /** Changes with the content, so that a resumed download never mixes two files. */
  revision: string
}

/** Streams messages and parts of any size. The part id is null for the whole message. */
export class MailDownloads {
  readonly #mail: ReadOnlyJmap

  constructor(connection: JmapConnection, accountId: unknown) {
    this.#mail = new ReadOnlyJmap(connection, accountId)
  }

  async info(id: string, partId: string | null): Promise<MailDownloadInfo> {
    downloadTemplate(this.#mail.connection.session)
    if (!isId(id) || !(partId === null || isPartId(partId)))
      throw new Failure(400, 'INVALID_ID', 'Choose a valid message or attachment.')
    const properties = partId === null ? MESSAGE_FILE_PROPERTIES : PART_FILE_PROPERTIES
    const email = await this.#mail.email(id, { properties }, partId ?? undefined)
    if (email && email.id !== id) throw new Failure(502, 'INVALID_RESPONSE', 'The server returned a different message.')
    const file = email && (partId === null ? messageFile(email) : partFile(email, partId))
    if (!file) throw new Failure(404, 'DOWNLOAD_UNAVAILABLE', 'This message or attachment is no longer available.')
    const { blobId, name } = file
    const size = file.isSizeApproximate ? await this.#countBytes(id, partId!, file) : file.size
    if (!isWholeNumber(size))
      throw new Failure(502, 'INVALID_DOWNLOAD_SIZE', 'The server returned an invalid download size.')
    const { connection, account } = this.#mail
    const blob = { accountId: account.id, blobId, name }
    // Checked here, while the page can still show an error. The browser handles the actual download alone.
    trustedUrl(connection.server, blobUrl(connection.session, { ...blob, type: 'application/octet-stream' }))
    return { ...blob, size, revision: revisionOf([account.id, id, partId, blobId, size, name]) }
  }

  /**
   * Returns the exact size of a text file. If the mail server doesn't support that, the file is downloaded and counted.
   */
  async #countBytes(id: string, partId: string, { blobId, size }: StoredFile): Promise<unknown> {
    const facts = await this.#mail.blobInfo(blobId)
    if (facts) return facts.size
    return isWholeNumber(size, 0, ATTACHMENT_LIMIT) ? (await this.#mail.attachment(id, partId)).bytes.length : size
  }

  async openDownload(
    id: string,
    partId: string | null,
    revision: string | null,
    signal?: AbortSignal,
    headers: RangeHeaders = {},
  ): Promise<OpenDownload> {
    if (!isRevision(revision)) throw new Failure(400, 'INVALID_DOWNLOAD', 'Prepare this download again.')
    const file = await this.info(id, partId)
    if (revision !== file.revision)
      throw new Failure(409, 'DOWNLOAD_CHANGED', 'This message or attachment changed. Prepare the download again.')
    const range = downloadRange(headers, file.size, revision)
    const download = await openBlob(this.#mail.connection, file, { signal, range }).catch(async (error: unknown) => {
      if (partId === null || !(error instanceof Failure && error.upstreamStatus === 404)) throw error
      // The mail server can't decode this part, so extract it from the whole message.
      const { bytes } = await this.#mail.attachment(id, partId)
      if (bytes.length !== file.size) throw error
      return downloadFromBuffer(bytes, range)
    })
    return { ...download, name: file.name, etag: `"${revision}"` }
  }
}
