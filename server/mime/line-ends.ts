import { createHash } from 'node:crypto'
import type { Readable } from 'node:stream'
import { setImmediate as turn } from 'node:timers/promises'

const [LF, CR] = [0x0a, 0x0d]
/** Bytes that are looked through before others have their turn. */
const PORTION = 1_048_576

/** A message with the line ends of mail. The files of many programs end their lines with LF alone. */
export async function withMailLineEnds(source: Buffer): Promise<Buffer> {
  const pieces: Buffer[] = []
  for (let at = 0; at < source.length; at += PORTION) {
    if (at > 0) await turn()
    pieces.push(mailLines(source.subarray(at, at + PORTION), source[at - 1]))
  }
  return Buffer.concat(pieces)
}

/** Works out what a file will be with the line ends of mail, while it passes by as it is. */
export class MailForm {
  #size = 0
  readonly #hash = createHash('sha256')
  #last: number | undefined

  async *watch(content: Readable): AsyncGenerator<Buffer> {
    // Whoever sends it may have to hear why it was refused half way.
    for await (const chunk of content.iterator({ destroyOnReturn: false })) {
      const mail = mailLines(chunk, this.#last)
      this.#size += mail.length
      this.#hash.update(mail)
      this.#last = chunk.at(-1) ?? this.#last
      yield chunk
    }
  }

  /** Once all of it has passed by. */
  end(): { size: number; sha256: string } {
    return { size: this.#size, sha256: this.#hash.digest('hex') }
  }
}

/** `before` is the byte that came before these. */
function mailLines(bytes: Buffer, before: number | undefined): Buffer {
  const isBare = (at: number) => bytes[at] === LF && (at > 0 ? bytes[at - 1] : before) !== CR
  let missing = 0
  for (let at = 0; at < bytes.length; at++) if (isBare(at)) missing++
  if (missing === 0) return bytes
  const mail = Buffer.allocUnsafe(bytes.length + missing)
  let length = 0
  for (let at = 0; at < bytes.length; at++) {
    if (isBare(at)) mail[length++] = CR
    mail[length++] = bytes[at]!
  }
  return mail
}
