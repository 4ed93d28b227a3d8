import { rm } from 'node:fs/promises'
import type { Platform, Question } from '../platform.ts'
import {
  type DownloadedPackage,
  downloadRelease,
  isNewer,
  latestRelease,
  type Release,
  type ReleaseSource,
} from './release.ts'
import { describeUpdateError, errorText, isVerificationError, type updatePolicy } from './update-policy.ts'

const FIRST_CHECK_DELAY_MS = 30_000
const CHECK_INTERVAL_MS = 6 * 60 * 60 * 1000

interface UpdaterOptions {
  platform: Pick<Platform, 'ask'>
  policy: ReturnType<typeof updatePolicy>
  /** Undefined if no updates are published for this copy. */
  source?: ReleaseSource
  /** The package type of this copy. */
  kind: string
  version: string
  /** The directory for downloaded packages. */
  directory: string
  /** Called when the user wants to restart now. */
  restart(): void
}

/** Checks for new releases and downloads them. The application installs `ready` when it quits. */
export class Updater {
  readonly #options: UpdaterOptions
  #isChecking = false
  #offeredVersion = ''
  /** The version that is being downloaded or is ready. Empty if there is none. */
  #downloadVersion = ''
  #downloadController = new AbortController()
  /** The last change to the directory. The next one has to wait for it. */
  #directoryTask: Promise<unknown>
  /** Whether the user has started the download, and so expects to hear of a failure. */
  #isUserWaiting = false
  #timer?: NodeJS.Timeout
  /** The downloaded package that will be installed next. */
  ready?: DownloadedPackage

  constructor(options: UpdaterOptions) {
    this.#options = options
    // The package that was installed last is still there.
    this.#directoryTask = rm(options.directory, { recursive: true, force: true }).catch((error) => log('Update', error))
    if (options.policy.automatic && options.source) this.#scheduleCheck(FIRST_CHECK_DELAY_MS)
  }

  stop(): void {
    clearTimeout(this.#timer)
  }

  /** Checks for updates at the user's request, and shows the result. */
  async check(): Promise<void> {
    const { policy, source, version } = this.#options
    if (!policy.enabled) return this.#showMessage(policy.reason)
    if (!source) return this.#showMessage('Updates are turned off for this copy of Tavro.')
    if (this.#isChecking) return this.#showMessage('Tavro is already checking for updates.')
    try {
      const newVersion = await this.#startUpdate(source)
      if (newVersion && this.ready) await this.#askToRestart(newVersion)
      else if (newVersion) {
        this.#isUserWaiting = true
        const detail = 'Tavro will ask you to restart when the update is ready.'
        await this.#showMessage(`Downloading Tavro ${newVersion}.`, { detail })
      } else await this.#showMessage('Tavro is up to date.', { detail: `You have version ${version}.` })
    } catch (error) {
      await this.#showMessage(describeUpdateError(error), { kind: 'error' })
    }
  }

  #scheduleCheck(wait: number): void {
    this.#timer = setTimeout(() => {
      if (!this.#isChecking) this.#startUpdate(this.#options.source!).catch(() => {})
      this.#scheduleCheck(CHECK_INTERVAL_MS)
    }, wait).unref()
  }

  /** Starts to download the latest release, if it is newer than this copy. Returns its version, otherwise undefined. */
  async #startUpdate(source: ReleaseSource): Promise<string | undefined> {
    const { kind, version } = this.#options
    this.#isChecking = true
    try {
      const release = await latestRelease(source, kind)
      if (!isNewer(release.version, version)) return undefined
      if (this.#downloadVersion !== release.version) this.#startDownload(source, release)
      return release.version
    } catch (error) {
      log('Update check failed', error)
      throw error
    } finally {
      this.#isChecking = false
    }
  }

  /** Replaces the previous download, whether it was finished or not. */
  #startDownload(source: ReleaseSource, release: Release): void {
    this.#downloadController.abort()
    this.#downloadController = new AbortController()
    const { signal } = this.#downloadController
    this.#downloadVersion = release.version
    this.ready = undefined
    this.#directoryTask = this.#directoryTask
      .then(() => downloadRelease(source, release, this.#options.directory, signal))
      .then(
        (fetched) => void (signal.aborted || this.#offerRestart(release.version, fetched)),
        (error) => void (signal.aborted || this.#handleFailure(error)),
      )
  }

  async #offerRestart(version: string, fetched: DownloadedPackage): Promise<void> {
    this.ready = fetched
    this.#isUserWaiting = false
    if (this.#offeredVersion === version) return
    this.#offeredVersion = version
    await this.#askToRestart(version, true)
  }

  async #askToRestart(version: string, isUnsolicited = false): Promise<void> {
    const { button } = await this.#options.platform.ask({
      title: 'Update ready',
      message: `Tavro ${version} is ready to install.`,
      detail: 'Restart now to finish updating, or it will install the next time you quit Tavro.',
      buttons: ['Later', 'Restart now'],
      defaultButton: 1,
      cancelButton: 0,
      isUnsolicited,
    })
    if (button === 1) this.#options.restart()
  }

  /** After an automatic check, the user is told only about packages that may be forged. */
  async #handleFailure(error: unknown): Promise<void> {
    log('Update', error)
    const isReported = this.#isUserWaiting || isVerificationError(error)
    this.#downloadVersion = ''
    this.#isUserWaiting = false
    if (isReported) await this.#showMessage(describeUpdateError(error), { kind: 'error', isUnsolicited: true })
  }

  async #showMessage(message: string, more: Partial<Question> = {}): Promise<void> {
    await this.#options.platform.ask({ kind: 'information', title: 'Updates', message, buttons: ['OK'], ...more })
  }
}

function log(what: string, error: unknown): void {
  console.error(`${what}: ${errorText(error).split('\n', 1)[0]}`)
}
