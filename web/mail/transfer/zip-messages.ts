/*
 * Lists the .eml messages of a ZIP file and unpacks one only when it is opened. `readZipMessages`
 * creates an `Archive`, whose listing gives each message an `open` function that goes back to the
 * same archive. All reading passes through one `ZipRangeReader`, which needs a new budget and
 * signal before each listing or unpacking. If the archive has a backup index, that is unpacked
 * during the listing and linked to the messages, so that `open` can compare checksums.
 */
import { type Entry, type FileEntry, Reader, ZipReader } from '@zip.js/zip.js'
import { isWholeNumber } from '../../../shared/lib/json.ts'
import {
  BACKUP_INDEX_BYTES,
  BACKUP_INDEX_NAME,
  BACKUP_MESSAGE_LIMIT,
  type MailBackup,
  parseMailBackup,
} from '../../../shared/mail/mail-backup.ts'
import { sha256 } from '../../lib/sha256.ts'
import {
  ARCHIVE_MESSAGE_LIMIT,
  type ImportMessageFile,
  ImportReadError,
  type ImportScan,
  messageFile,
} from './message-files.ts'

const MIB = 1_048_576
/**
 * Caps a single read, and is also the allowance that unpacking gets on top of an entry's
 * compressed size.
 */
const MAX_READ_SIZE = 32 * MIB
const MAX_LISTING_SIZE = 128 * MIB
/**
 * A full backup has one entry more than its messages, the index.
 */
const MAX_ENTRIES = BACKUP_MESSAGE_LIMIT + 1
/** Compressed data may be this much larger than the original. */
const MAX_COMPRESSION_OVERHEAD = MIB
const STORED = 0
const DEFLATED = 8

/** Lists the messages in a ZIP file, without reading their content. The index of a backup is checked against them. */
export async function readZipMessages(file: File, uploadLimit: number, signal: AbortSignal): Promise<ImportScan> {
  signal.throwIfAborted()
  const limit = Math.min(uploadLimit, ARCHIVE_MESSAGE_LIMIT)
  const archive = new Archive(file, limit)
  try {
    return await archive.list(signal)
  } catch (error) {
    // A cancelled import must surface as an abort, not as a damaged archive, so this comes before
    // the errors are sorted.
    signal.throwIfAborted()
    if (error instanceof ImportReadError) throw error
    throw new ImportReadError(
      'This ZIP could not be read safely. Check that it is complete, unencrypted, and contains ordinary .eml files.',
    )
  }
}

class Archive {
  readonly #file: File
  readonly #limit: number
  readonly #ranges: ZipRangeReader
  #unpacking = false

  constructor(file: File, limit: number) {
    this.#file = file
    this.#limit = limit
    this.#ranges = new ZipRangeReader(file)
  }

  async list(signal: AbortSignal): Promise<ImportScan> {
    this.#ranges.setBudget(MAX_LISTING_SIZE, signal)
    const zip = new ZipReader(this.#ranges, {
      strictness: 'strict',
      filenameValidation: 'strict',
      checkCrc32: true,
      useWebWorkers: false,
    })
    const messages = new Map<string, ImportMessageFile>()
    let indexEntry: FileEntry | undefined
    let count = 0
    let ignored = 0
    let hasMailbox = false
    for await (const entry of zip.getEntriesGenerator()) {
      const path = entry.filename
      const name = nameOf(entry)
      // macOS adds a second file with the attributes of each file.
      if (name.startsWith('._')) {
        ignored++
        continue
      }
      count++
      hasMailbox ||= !entry.directory && /mbox$/i.test(path)
      if (count > MAX_ENTRIES) throw tooManyEntries()
      // Ignoring case here but not in `isIndex` means that an index whose name differs only in
      // case is refused, instead of being ignored and the backup imported as loose messages.
      if (name.toLowerCase() === BACKUP_INDEX_NAME) {
        if (indexEntry || !isIndex(entry))
          throw new ImportReadError('The Tavro backup index is duplicated, encrypted or too large.')
        indexEntry = entry
      } else if (entry.directory || !/\.eml$/i.test(path)) ignored++
      else if (messages.has(path))
        throw new ImportReadError('This ZIP repeats a message path. Rebuild the archive before importing.')
      else messages.set(path, this.#toMessageFile(entry))
    }
    // The index can be anywhere in the archive, so it is read once all messages are known. A
    // backup without any messages is accepted, unlike a plain ZIP.
    const backup = indexEntry && (await this.#readBackup(indexEntry, messages, signal))
    if (!backup && messages.size === 0)
      throw new ImportReadError(
        hasMailbox
          ? 'This ZIP contains a whole mailbox (.mbox). Unpack it first, then choose the .mbox file.'
          : 'This ZIP contains no .eml messages. Export individual messages or a ZIP of .eml files from your mail app.',
      )
    return { messages: [...messages.values()], ignored, backup }
  }

  #toMessageFile(entry: FileEntry): ImportMessageFile {
    const name = nameOf(entry)
    // Determined once while listing. The message stays in the list with its issue, and `open`
    // refuses it for the same reason.
    const issue = entryIssue(entry, this.#limit)
    const message: ImportMessageFile = {
      name,
      size: entry.uncompressedSize,
      location: `${this.#file.name} / ${entry.filename}`,
      issue,
      open: async (signal) => {
        signal.throwIfAborted()
        if (issue) throw new ImportReadError(issue)
        const file = await this.#unpack(entry, name, this.#limit, signal)
        // `#readBackup` sets `message.backup` after this function has been created, so it is
        // looked up on opening.
        if (message.backup) await verifyChecksum(file, message.backup.message.sha256)
        return file
      },
    }
    return message
  }

  /**
   * Reads the index of a backup and links each message to its entry there. If the backup was unpacked and compressed
   * again, both are in a folder, and macOS may have changed how accents are encoded.
   */
  async #readBackup(
    entry: FileEntry,
    messages: Map<string, ImportMessageFile>,
    signal: AbortSignal,
  ): Promise<MailBackup> {
    const index = await this.#readIndex(entry, signal)
    // Catches messages that the index doesn't know. The loop below catches those that the archive
    // lacks.
    if (index.messages.length !== messages.size)
      throw new ImportReadError('The backup index does not match the messages in this ZIP.')
    // The index's own path tells where the backup starts: `Backup/tavro-manifest.json` gives
    // `Backup/`, which then precedes each entry name of the index.
    const folder = entry.filename.slice(0, -BACKUP_INDEX_NAME.length)
    const messagesByPath = new Map([...messages].map(([path, message]) => [path.normalize(), message]))
    for (const message of index.messages) {
      const file = messagesByPath.get((folder + message.entry).normalize())
      // A missing file has an undefined size, so this covers both a missing message and one of a
      // different size.
      if (file?.size !== message.size)
        throw new ImportReadError('A message is missing or does not match the backup index.')
      file.backup = { index, message }
    }
    return index
  }

  async #readIndex(entry: FileEntry, signal: AbortSignal): Promise<MailBackup> {
    try {
      const file = await this.#unpack(entry, BACKUP_INDEX_NAME, BACKUP_INDEX_BYTES, signal)
      // With `fatal`, invalid UTF-8 throws instead of turning into replacement characters.
      return parseMailBackup(new TextDecoder('utf-8', { fatal: true }).decode(await file.arrayBuffer()))
    } catch (error) {
      signal.throwIfAborted()
      throw new ImportReadError((error instanceof Error && error.message) || 'The Tavro backup index is invalid.')
    }
  }

  /** Only one at a time, because all entries share the reader and its budget. */
  async #unpack(entry: FileEntry, name: string, limit: number, signal: AbortSignal): Promise<File> {
    // A second call isn't queued but fails, so callers have to open messages of the same archive
    // one after the other.
    if (this.#unpacking) throw new ImportReadError('Wait for the current archived message to finish.')
    this.#unpacking = true
    try {
      // For an entry of 1 MiB compressed, this allows 33 MiB. The rest is for reads besides the
      // data itself, such as the entry's local header.
      this.#ranges.setBudget(entry.compressedSize + MAX_READ_SIZE, signal)
      return await extractZipEntry(entry, name, limit, signal)
    } finally {
      this.#unpacking = false
    }
  }
}

async function extractZipEntry(entry: FileEntry, name: string, limit: number, signal: AbortSignal): Promise<File> {
  const chunks: Uint8Array<ArrayBuffer>[] = []
  let size = 0
  const sink = new WritableStream<Uint8Array<ArrayBuffer>>({
    write(chunk) {
      size += chunk.length
      // The stated size comes from the archive and may be false, so the real bytes are counted,
      // and a chunk that goes too far is not kept.
      if (size > limit || size > entry.uncompressedSize)
        throw new ImportReadError('This ZIP message expands beyond its stated size or import limit.')
      chunks.push(chunk)
    },
  })
  try {
    await entry.getData(sink, { signal })
  } catch (error) {
    signal.throwIfAborted()
    if (error instanceof ImportReadError) throw error
    throw new ImportReadError(
      'This archived message is damaged or uses unsupported compression. Nothing from this file was uploaded.',
    )
  }
  // The sink already refuses more bytes than stated, so this catches fewer.
  if (size !== entry.uncompressedSize) throw new ImportReadError('The archived message is incomplete.')
  return messageFile(chunks, name)
}

async function verifyChecksum(file: File, checksum: string): Promise<void> {
  // Browsers offer `crypto.subtle` only in secure contexts such as HTTPS.
  if (!globalThis.crypto?.subtle)
    throw new ImportReadError('Open Tavro over HTTPS to verify this backup before importing.')
  if ((await sha256(file)) !== checksum)
    throw new ImportReadError('This message does not match the backup checksum. Nothing from this file was uploaded.')
}

/** Reads parts of the file, but never more than the budget, so that a malicious archive can't exhaust the memory. */
class ZipRangeReader extends Reader<File> {
  readonly #file: File
  /**
   * With no budget and an aborted signal, any read before the first `setBudget` fails.
   */
  #budget = 0
  #signal = AbortSignal.abort()

  constructor(file: File) {
    super(file)
    this.#file = file
    this.size = file.size
  }

  setBudget(budget: number, signal: AbortSignal): void {
    // Replaces what is left of the previous budget rather than adding to it.
    this.#budget = budget
    this.#signal = signal
  }

  override async readUint8Array(offset: number, length: number): Promise<Uint8Array> {
    this.#signal.throwIfAborted()
    if (!isWholeNumber(offset, 0, this.#file.size) || !isWholeNumber(length))
      throw new ImportReadError('The ZIP contains an invalid file range.')
    // A range may reach past the end of the file and is then shortened: at offset 90 of 100 bytes,
    // a request for 50 returns 10.
    const byteCount = Math.min(length, this.#file.size - offset)
    if (byteCount > Math.min(MAX_READ_SIZE, this.#budget))
      throw new ImportReadError(
        'This ZIP index or message is too large to read safely. Split the backup into smaller archives.',
      )
    // Deducted before waiting for the data, so overlapping reads can't spend the same budget
    // twice.
    this.#budget -= byteCount
    const bytes = new Uint8Array(await this.#file.slice(offset, offset + byteCount).arrayBuffer())
    this.#signal.throwIfAborted()
    return bytes
  }
}

function nameOf({ filename }: Entry): string {
  // Some archives use backslashes in paths. A directory's path ends in a separator, so its name is
  // empty.
  return filename.split(/[\\/]/).at(-1) ?? filename
}

/**
 * An index that fails one of these checks makes the whole archive fail, whereas `entryIssue` only
 * marks the message concerned.
 */
function isIndex(entry: Entry): entry is FileEntry {
  return (
    nameOf(entry) === BACKUP_INDEX_NAME &&
    !entry.directory &&
    !entry.encrypted &&
    !isSymbolicLink(entry) &&
    hasSupportedCompression(entry) &&
    isWholeNumber(entry.uncompressedSize, 1, BACKUP_INDEX_BYTES) &&
    isWholeNumber(entry.compressedSize, 0, BACKUP_INDEX_BYTES + MAX_COMPRESSION_OVERHEAD)
  )
}

/**
 * Returns the first issue that applies, or undefined if the message can be opened.
 */
function entryIssue(entry: FileEntry, limit: number): string | undefined {
  if (entry.encrypted) return 'Unlock this message in your archive tool before importing.'
  if (isSymbolicLink(entry)) return 'Symbolic links cannot be imported as messages.'
  if (!hasSupportedCompression(entry)) return 'Repack this message using standard ZIP compression.'
  if (!isWholeNumber(entry.uncompressedSize, 1)) return 'This message is empty or has an invalid size.'
  if (entry.uncompressedSize > limit)
    return `This archived message exceeds the ${Math.floor(limit / MIB)} MB import limit.`
  // The compressed size needs its own limit because it sets the read budget in `#unpack`. At most
  // 129 MiB pass.
  if (!isWholeNumber(entry.compressedSize, 0, ARCHIVE_MESSAGE_LIMIT + MAX_COMPRESSION_OVERHEAD))
    return 'This compressed message is too large to unpack safely.'
  return undefined
}

function hasSupportedCompression({ compressionMethod }: Entry): boolean {
  return compressionMethod === STORED || compressionMethod === DEFLATED
}

function isSymbolicLink({ unixMode = 0 }: Entry): boolean {
  // The mask keeps the file type bits of a Unix mode: 0o120777 gives 0o120000, a link, and
  // 0o100644 gives 0o100000, a regular file. Entries without a mode count as no link.
  return (unixMode & 0o170000) === 0o120000
}

function tooManyEntries(): ImportReadError {
  return new ImportReadError(
    `This ZIP contains more than ${MAX_ENTRIES.toLocaleString('en-US')} entries. Split the backup into smaller archives.`,
  )
}
