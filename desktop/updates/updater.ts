import { rm } from 'node:fs/promises'
import type { Platform, Question } from '../platform.ts'
import {
  downloadRelease,
  type FetchedPackage,
  isNewer,
  latestRelease,
  type Release,
  type ReleaseSource,
} from './release.ts'
import { describeUpdateError, errorText, isUnproven, type updatePolicy } from './update-policy.ts'

const FIRST_CHECK = 30_000
const INTERVAL = 6 * 60 * 60 * 1000

interface UpdaterOptions {
  platform: Pick<Platform, 'ask'>
  policy: ReturnType<typeof updatePolicy>
  /** Absent in a copy whose maker publishes no updates. */
  source?: ReleaseSource
  /** The kind of this copy's package. */
  kind: string
  version: string
  /** Where packages are kept until they are installed. */
  directory: string
  /** The user wants to restart now. */
  restart(): void
}

/** Looks for new releases, and fetches them. What it has fetched is installed when the application ends. */
export class Updater {
  readonly #options: UpdaterOptions
  #busy = false
  #asked = ''
  /** The version that is there or on its way, and what ends its way. */
  #fetching = ''
  #download = new AbortController()
  /** Until then something else changes the directory. */
  #writing: Promise<unknown>
  /** The user knows of the download, and waits for it. */
  #isAwaited = false
  #timer?: NodeJS.Timeout
  /** The package that waits to be installed. */
  ready?: FetchedPackage

  constructor(options: UpdaterOptions) {
    this.#options = options
    // There is the one that was installed last.
    this.#writing = rm(options.directory, { recursive: true, force: true }).catch((error) => log('Update', error))
    if (options.policy.automatic && options.source) this.#checkIn(FIRST_CHECK)
  }

  stop(): void {
    clearTimeout(this.#timer)
  }

  /** On the user's request: the outcome is told. */
  async check(): Promise<void> {
    const { policy, source, version } = this.#options
    if (!policy.enabled) return this.#tell(policy.reason)
    if (!source) return this.#tell('Updates are turned off for this copy of Tavro.')
    if (this.#busy) return this.#tell('Tavro is already checking for updates.')
    try {
      const found = await this.#find(source)
      if (found && this.ready) await this.#askToRestart(found)
      else if (found) {
        this.#isAwaited = true
        const detail = 'Tavro will ask you to restart when the update is ready.'
        await this.#tell(`Downloading Tavro ${found}.`, { detail })
      } else await this.#tell('Tavro is up to date.', { detail: `You have version ${version}.` })
    } catch (error) {
      await this.#tell(describeUpdateError(error), { kind: 'error' })
    }
  }

  #checkIn(wait: number): void {
    this.#timer = setTimeout(() => {
      if (!this.#busy) this.#find(this.#options.source!).catch(() => {})
      this.#checkIn(INTERVAL)
    }, wait).unref()
  }

  /** The version that is fetched from now on; nothing when this one is the latest. */
  async #find(source: ReleaseSource): Promise<string | undefined> {
    const { kind, version } = this.#options
    this.#busy = true
    try {
      const release = await latestRelease(source, kind)
      if (!isNewer(release.version, version)) return undefined
      if (this.#fetching !== release.version) this.#fetch(source, release)
      return release.version
    } catch (error) {
      log('Update check failed', error)
      throw error
    } finally {
      this.#busy = false
    }
  }

  /** It takes the place of the one before, there or not. */
  #fetch(source: ReleaseSource, release: Release): void {
    this.#download.abort()
    this.#download = new AbortController()
    const { signal } = this.#download
    this.#fetching = release.version
    this.ready = undefined
    this.#writing = this.#writing
      .then(() => downloadRelease(source, release, this.#options.directory, signal))
      .then(
        (fetched) => void (signal.aborted || this.#offer(release.version, fetched)),
        (error) => void (signal.aborted || this.#failed(error)),
      )
  }

  async #offer(version: string, fetched: FetchedPackage): Promise<void> {
    this.ready = fetched
    this.#isAwaited = false
    if (this.#asked === version) return
    this.#asked = version
    await this.#askToRestart(version, true)
  }

  async #askToRestart(version: string, isUnasked = false): Promise<void> {
    const { button } = await this.#options.platform.ask({
      title: 'Update ready',
      message: `Tavro ${version} is ready to install.`,
      detail: 'Restart now to finish updating, or it will install the next time you quit Tavro.',
      buttons: ['Later', 'Restart now'],
      chosen: 1,
      escape: 0,
      isUnasked,
    })
    if (button === 1) this.#options.restart()
  }

  /** Who has not asked for it hears only of a package that is not the maker's. */
  async #failed(error: unknown): Promise<void> {
    log('Update', error)
    const isTold = this.#isAwaited || isUnproven(error)
    this.#fetching = ''
    this.#isAwaited = false
    if (isTold) await this.#tell(describeUpdateError(error), { kind: 'error', isUnasked: true })
  }

  async #tell(message: string, more: Partial<Question> = {}): Promise<void> {
    await this.#options.platform.ask({ kind: 'information', title: 'Updates', message, buttons: ['OK'], ...more })
  }
}

function log(what: string, error: unknown): void {
  console.error(`${what}: ${errorText(error).split('\n', 1)[0]}`)
}
