// Starts the desktop application: node desktop/main.ts [--user-data-dir=PROFILE] [--background]
import { execFile, spawn } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import type { Server } from 'node:net'
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { parseArgs, promisify } from 'node:util'
import { DesktopApp, type DesktopAppOptions } from './app.ts'
import { acquireInstanceLock } from './instance-lock.ts'
import type { Platform } from './platform.ts'
import { createKeyStore, systemSecretStorage } from './qt/key-store.ts'
import { QtPlatform } from './qt/qt-platform.ts'
import { findBuiltPage } from './runtime/runtime.ts'
import type { ReleaseSource } from './updates/release.ts'

const root = join(import.meta.dirname, '..')
const name = process.platform as Platform['name']

const { values } = parseArgs({
  options: { 'user-data-dir': { type: 'string' }, background: { type: 'boolean', default: false } },
})
const directory = values['user-data-dir'] ?? defaultProfile()
// A relative path would select a different profile depending on the working directory.
if (!isAbsolute(directory)) throw new Error('The profile directory must be an absolute path.')

/** Undefined when the application runs from its sources. */
const packageInfo = readJson<{ packageType: string; releases?: ReleaseSource }>(join(root, 'package-type.json'))
/**
 * Unlike package-type.json, this file has to exist: without it, the destructuring throws and
 * nothing starts.
 */
const { version } = readJson<{ version: string }>(join(root, 'package.json'))!

/**
 * Set by `lockProfile` while the application starts and closed by `exit`. It stays undefined if
 * another instance has the profile or the start fails before the lock is taken.
 */
let instance: Server | undefined
const app = new DesktopApp(await options())
// The system sends these signals at the end of a session.
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => app.end())
await exit(await app.run())

async function options(): Promise<DesktopAppOptions> {
  return {
    platform: new QtPlatform({
      name,
      keyStore: createKeyStore(await systemSecretStorage()),
      icon: join(root, 'web/dist/icons/icon-512.png'),
      packages: packageInfo && join(root, 'python'),
    }),
    directory: resolve(directory),
    version,
    staticDir: findBuiltPage(root),
    hidden: values.background,
    async lockProfile() {
      // `app` is already assigned here, because the lock is requested only once `app.run()` has
      // been called.
      instance = await acquireInstanceLock(resolve(directory), () => app.open())
      return instance !== undefined
    },
    packageType: packageInfo?.packageType,
    releases: packageInfo?.releases,
    // pkexec asks for the user's password.
    install: async ({ path, sha256 }) =>
      void (await promisify(execFile)('pkexec', [join(root, 'desktop/updates/install-package'), path, sha256])),
  }
}

async function exit({ status, restart }: Awaited<ReturnType<DesktopApp['run']>>): Promise<void> {
  // Has to come before the restart. If this server still accepted connections, the new process
  // would take it for a running instance and quit.
  if (instance) await new Promise((closed) => instance!.close(closed))
  if (restart) {
    // Drops the path of the executable but keeps the script and the profile, so `main.ts
    // --user-data-dir=/p --background` restarts as `main.ts --user-data-dir=/p`. Without
    // `--background`, the restarted application shows its window.
    const args = process.argv.slice(1).filter((arg) => arg !== '--background')
    // The new process continues the same log.
    spawn(process.execPath, args, { detached: true, stdio: ['ignore', 'inherit', 'inherit'] }).unref()
  }
  process.exit(status)
}

function defaultProfile(): string {
  if (name === 'win32') return join(process.env.APPDATA ?? homedir(), 'Tavro')
  if (name === 'darwin') return join(homedir(), 'Library/Application Support/Tavro')
  // `||` also covers an empty variable. With `??`, the result would be the relative path `Tavro`,
  // which the check for an absolute path rejects.
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'Tavro')
}

/**
 * Only a missing file gives undefined; malformed JSON throws. The type is a mere cast, so the
 * content isn't checked against it.
 */
function readJson<Value>(path: string): Value | undefined {
  return existsSync(path) ? (JSON.parse(readFileSync(path, 'utf8')) as Value) : undefined
}
