import { existsSync, globSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'

const root = join(import.meta.dirname, '..')
const SOURCES = ['web/**/*', 'shared/**/*', 'package-lock.json', 'vite.config.ts']

/** Builds the page into `web/dist`, unless it is up to date. */
export async function buildPage(): Promise<void> {
  const built = join(root, 'web/dist/index.html')
  if (existsSync(built) && lastSourceChange() < statSync(built).mtimeMs) return
  // Tests set another NODE_ENV. The result would be a slow development build, which the next caller would take as up to
  // date.
  const { NODE_ENV = 'production' } = process.env
  process.env.NODE_ENV = 'production'
  const next = join(root, 'dist/page')
  await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn', build: { outDir: next } })
  process.env.NODE_ENV = NODE_ENV
  replaceDirectory(join(root, 'web/dist'), next)
}

/** Replaces a directory within a moment, since users may be loading the page. */
function replaceDirectory(directory: string, replacement: string): void {
  const old = `${replacement}-old`
  rmSync(old, { recursive: true, force: true })
  if (existsSync(directory)) renameSync(directory, old)
  renameSync(replacement, directory)
  rmSync(old, { recursive: true, force: true })
}

function lastSourceChange(): number {
  const files = globSync(SOURCES, { cwd: root }).filter((path) => !path.startsWith(join('web', 'dist')))
  return Math.max(...files.map((file) => statSync(join(root, file)).mtimeMs))
}

if (import.meta.main) await buildPage()
