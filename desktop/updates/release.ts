import { createHash, createPublicKey, verify } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { isObject, isNonEmptyString, isWholeNumber } from '../../shared/lib/json.ts'

/** Where releases come from, and whose they must be. It is part of the package. */
export interface ReleaseSource {
  /** An address that ends in "/". */
  feed: string
  /** The public half of the key that signs releases, in PEM. */
  publicKey: string
}

export interface Release {
  version: string
  file: string
  size: number
  sha256: string
}

/** A release that was fetched. Who installs it checks it again: it can lie there for days. */
export interface FetchedPackage {
  path: string
  sha256: string
}

const TIMEOUT = 15_000
const LONGEST_DESCRIPTION = 65_536
const LARGEST_PACKAGE = 2 ** 30

/** The latest release for this kind of package. Whoever holds the feed cannot forge it: the maker has signed it. */
export async function latestRelease({ feed, publicKey }: ReleaseSource, kind: string): Promise<Release> {
  const [description, signature] = await Promise.all([
    fetchText(`${feed}latest.json`),
    fetchText(`${feed}latest.json.sig`),
  ])
  const key = createPublicKey(publicKey)
  if (!verify(null, Buffer.from(description), key, Buffer.from(signature, 'base64')))
    throw new Error('The signature of the release does not fit.')
  const { version, packages }: Record<string, unknown> = JSON.parse(description)
  const found = isObject(packages) && packages[kind]
  if (!isObject(found)) throw new Error('404: no package of this kind')
  const { file, size, sha256 } = found
  const isFile = isNonEmptyString(file, 200) && /^[\w.+~-]+$/.test(file) && isWholeNumber(size, 1, LARGEST_PACKAGE)
  if (!isFile || !isNonEmptyString(sha256, 64) || !isVersion(version))
    throw new Error('The release is not described as it should be.')
  return { version, file, size, sha256 }
}

/** Fetches the package, and keeps it only when it is the one that was described. */
export async function downloadRelease(
  { feed }: ReleaseSource,
  release: Release,
  directory: string,
  signal: AbortSignal,
): Promise<FetchedPackage> {
  await rm(directory, { recursive: true, force: true })
  await mkdir(directory, { recursive: true, mode: 0o700 })
  const path = join(directory, release.file)
  try {
    const answer = await fetch(`${feed}${release.file}`, { signal })
    if (!answer.ok || !answer.body) throw new Error(`${answer.status} ${release.file}`)
    await pipeline(Readable.fromWeb(answer.body as never), verified(release), createWriteStream(path, { mode: 0o600 }))
    return { path, sha256: release.sha256 }
  } catch (error) {
    await rm(directory, { recursive: true, force: true })
    throw error
  }
}

/** Fails at its end unless the very package came through. */
function verified({ size, sha256 }: Release): Transform {
  const hash = createHash('sha256')
  let arrived = 0
  return new Transform({
    transform(chunk: Buffer, _, done) {
      arrived += chunk.length
      hash.update(chunk)
      done(arrived > size ? new Error('The download is longer than its signature says.') : null, chunk)
    },
    flush(done) {
      const isIt = arrived === size && hash.digest('hex') === sha256
      done(isIt ? null : new Error('The download does not fit its signature.'))
    },
  })
}

/** Whether one version follows another; never one that is only tried out. */
export function isNewer(version: string, than: string): boolean {
  const [one, other] = [version, than].map((each) => each.split('.').map(Number))
  const at = one!.findIndex((part, index) => part !== other![index])
  return at >= 0 && one![at]! > other![at]!
}

export function isVersion(value: unknown): value is string {
  return typeof value === 'string' && /^\d+\.\d+\.\d+$/.test(value)
}

async function fetchText(url: string): Promise<string> {
  const answer = await fetch(url, { signal: AbortSignal.timeout(TIMEOUT) })
  if (!answer.ok) throw new Error(`${answer.status} ${url}`)
  const content = await answer.text()
  if (content.length > LONGEST_DESCRIPTION) throw new Error('The release is not described as it should be.')
  return content
}
