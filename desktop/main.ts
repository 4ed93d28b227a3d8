// The desktop application: node desktop/main.ts [--user-data-dir=PROFILE] [--background]
import { execFileSync, spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { DesktopApp } from './app.ts'
import type { Platform } from './platform.ts'
import { QtPlatform } from './qt/qt-platform.ts'
import { keyStoreOver, systemSecrets } from './qt/secret-service.ts'
import { builtPage } from './runtime/runtime.ts'
import { onlyInstance } from './single-instance.ts'
import type { ReleaseSource } from './updates/release.ts'

const root = join(import.meta.dirname, '..')
const name = process.platform as Platform['name']

const { values } = parseArgs({
  options: { 'user-data-dir': { type: 'string' }, background: { type: 'boolean', default: false } },
})
const directory = values['user-data-dir'] ?? defaultProfile()
if (!isAbsolute(directory)) throw new Error('The profile directory must be an absolute path.')

/** What the package says of itself; absent where the application runs from its sources. */
const installed = readJson<{ packageType: string; releases?: ReleaseSource }>(join(root, 'package-type.json'))
const { version } = readJson<{ version: string }>(join(root, 'package.json'))!

mkdirSync(directory, { recursive: true, mode: 0o700 })
const instance = await onlyInstance(resolve(directory), () => app?.open())
const app = instance && new DesktopApp(await options())
if (app) await end(await app.run())

async function options() {
  return {
    platform: new QtPlatform({
      name,
      keyStore: keyStoreOver(await systemSecrets()),
      icon: join(root, 'web/dist/icons/icon-512.png'),
      packages: installed && join(root, 'python'),
    }),
    directory: resolve(directory),
    version,
    staticDir: builtPage(root),
    hidden: values.background,
    packageType: installed?.packageType,
    releases: installed?.releases,
  }
}

async function end({ status, update, restart }: Awaited<ReturnType<DesktopApp['run']>>): Promise<void> {
  await new Promise((closed) => instance!.close(closed))
  const isInstalled = update === undefined || install(update)
  if (restart || !isInstalled) {
    const again = spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'ignore' })
    again.unref()
  }
  process.exit(status)
}

/** With the system's own question for the password. False when it was refused or failed: what is there stays. */
function install(path: string): boolean {
  try {
    execFileSync('pkexec', ['dpkg', '--install', path], { stdio: 'inherit' })
    return true
  } catch (error) {
    console.error(`The update was not installed: ${(error as Error).message}`)
    return false
  }
}

function defaultProfile(): string {
  if (name === 'win32') return join(process.env.APPDATA ?? homedir(), 'Tavro')
  if (name === 'darwin') return join(homedir(), 'Library/Application Support/Tavro')
  return join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'Tavro')
}

function readJson<Value>(path: string): Value | undefined {
  return existsSync(path) ? (JSON.parse(readFileSync(path, 'utf8')) as Value) : undefined
}
