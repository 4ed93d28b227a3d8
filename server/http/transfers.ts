import { Failure } from '../jmap/failure.ts'

/** The transfer flags of one sign-in. */
export interface TransferFlags {
  uploading?: boolean
  downloading?: boolean
}

const MOST_DOWNLOADS = 2
const BUSY = 'Another file is transferring. Try again shortly.'

/** Admits file transfers process-wide, since each may hold a whole file in memory. */
export class Transfers {
  uploads = 0
  downloads = 0

  /** Counts an upload; it runs alone. The caller runs the returned function when it ends. */
  upload(flags: TransferFlags, code: string): () => void {
    if (this.uploads || this.downloads || flags.uploading) throw new Failure(429, code, BUSY)
    this.uploads++
    flags.uploading = true
    return once(() => {
      this.uploads--
      flags.uploading = false
    })
  }

  download(flags: TransferFlags, code: string, message = BUSY): () => void {
    this.checkDownload(flags, code, message)
    this.downloads++
    flags.downloading = true
    return once(() => {
      this.downloads--
      flags.downloading = false
    })
  }

  /** Refuses as `download` would, and counts nothing. */
  checkDownload(flags: TransferFlags, code: string, message = BUSY): void {
    if (this.uploads || this.downloads >= MOST_DOWNLOADS || flags.downloading) throw new Failure(429, code, message)
  }
}

function once(release: () => void): () => void {
  let released = false
  return () => {
    if (released) return
    released = true
    release()
  }
}
