import { createHash } from 'node:crypto'
import type { Readable } from 'node:stream'

/** A message with the line ends of mail. The files of many programs end their lines with LF alone. */
export function withMailLineEnds(source: Buffer): Buffer {
  const text = source.toString('latin1')
  const mail = text.replace(/(?<!\r)\n/g, '\r\n')
  return mail.length === text.length ? source : Buffer.from(mail, 'latin1')
}

/** Works out what a file will be with the line ends of mail, while it passes by as it is. */
export class MailForm {
  #size = 0
  readonly #hash = createHash('sha256')
  /** A CR whose LF may be still to come. */
  #rest = Buffer.alloc(0)

  async *watch(content: Readable): AsyncGenerator<Buffer> {
    // Whoever sends it may have to hear why it was refused half way.
    for await (const chunk of content.iterator({ destroyOnReturn: false })) {
      const bytes = Buffer.concat([this.#rest, chunk])
      const end = bytes.at(-1) === 0x0d ? bytes.length - 1 : bytes.length
      this.#add(bytes.subarray(0, end))
      this.#rest = bytes.subarray(end)
      yield chunk
    }
  }

  /** Once all of it has passed by. */
  end(): { size: number; sha256: string } {
    this.#add(this.#rest)
    return { size: this.#size, sha256: this.#hash.digest('hex') }
  }

  #add(bytes: Buffer): void {
    const mail = withMailLineEnds(bytes)
    this.#size += mail.length
    this.#hash.update(mail)
  }
}
