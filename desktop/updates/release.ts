import { createHash, createPublicKey, verify } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isNonEmptyString, isObject, isWholeNumber } from '../../shared/lib/json.ts'

/** Where an installed copy finds its updates. It is part of the package. */
export interface ReleaseSource {
  /** The URL of the directory with the releases. It ends with "/". */
  feed: string
  /** The public key that verifies the signatures of releases, in PEM format. */
  publicKey: string
}

export interface Release {
  version: string
  file: string
  size: number
  sha256: string
}

/** A downloaded package. Its hash is checked again before it is installed, which can be days later. */
export interface DownloadedPackage {
  path: string
  sha256: string
}

const FETCH_TIMEOUT_MS = 15_000
const MAX_DESCRIPTION_LENGTH = 65_536
const MAX_PACKAGE_BYTES = 2 ** 30

/** Returns the latest release for a package type. Its signature proves that it wasn't forged on the update server. */
export async function latestRelease({ feed, publicKey }: ReleaseSource, kind: string): Promise<Release> {
  const [description, signature] = await Promise.all([
    fetchText(`${feed}latest.json`),
    fetchText(`${feed}latest.json.sig`),
  ])
  const key = createPublicKey(publicKey)
  if (!verify(null, Buffer.from(description), key, Buffer.from(signature, 'base64')))
    throw new Error('The signature of the release is invalid.')
  const { version, packages }: Record<string, unknown> = JSON.parse(description)
  const entry = isObject(packages) && packages[kind]
  if (!isObject(entry)) throw new Error('404: no package of this kind')
  const { file, size, sha256 } = entry
  const isFileValid =
    isNonEmptyString(file, 200) && /^[\w.+~-]+$/.test(file) && isWholeNumber(size, 1, MAX_PACKAGE_BYTES)
  if (!isFileValid || !isNonEmptyString(sha256, 64) || !isVersion(version))
    throw new Error('The description of the release is invalid.')
  return { version, file, size, sha256 }
}

/** Downloads the package of a release. Keeps it only if its size and hash are correct. */
export async function downloadRelease(
  { feed }: ReleaseSource,
  release: Release,
  directory: string,
  signal: AbortSignal,
): Promise<DownloadedPackage> {
  await rm(directory, { recursive: true, force: true })
  await mkdir(directory, { recursive: true, mode: 0o700 })
  const path = join(directory, release.file)
  try {
    const response = await fetch(`${feed}${release.file}`, { signal })
    if (!response.ok || !response.body) throw new Error(`${response.status} ${release.file}`)
    await pipeline(
      Readable.fromWeb(response.body as never),
      createVerifier(release),
      createWriteStream(path, { mode: 0o600 }),
    )
    return { path, sha256: release.sha256 }
  } catch (error) {
    await rm(directory, { recursive: true, force: true })
    throw error
  }
}

/** Returns a stream that passes the package through, and fails if its size or hash is wrong. */
function createVerifier({ size, sha256 }: Release): Transform {
  const hash = createHash('sha256')
  let received = 0
  return new Transform({
    transform(chunk: Buffer, _, done) {
      received += chunk.length
      hash.update(chunk)
      done(received > size ? new Error('The download is larger than its signature specifies.') : null, chunk)
    },
    flush(done) {
      const isValid = received === size && hash.digest('hex') === sha256
      done(isValid ? null : new Error('The download does not match its signature.'))
    },
  })
}

/** Whether a version is later than another one. Neither may be a pre-release. */
export function isNewer(version: string, than: string): boolean {
  const [one, other] = [version, than].map((text) => text.split('.').map(Number))
  const difference = one!.findIndex((part, index) => part !== other![index])
  return difference >= 0 && one![difference]! > other![difference]!
}

export function isVersion(value: unknown): value is string {
  return typeof value === 'string' && /^\d+\.\d+\.\d+$/.test(value)
}

async function fetchText(url: string): Promise<string> {
  const response = await fetch(url, { signal: AbortSignal.timeout(FETCH_TIMEOUT_MS) })
  if (!response.ok) throw new Error(`${response.status} ${url}`)
  const content = await response.text()
  if (content.length > MAX_DESCRIPTION_LENGTH) throw new Error('The description of the release is too long.')
  return content
}
