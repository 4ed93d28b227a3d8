import { existsSync, globSync, renameSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'

const root = join(import.meta.dirname, '..')
const sources = ['web/**/*', 'shared/**/*', 'package-lock.json', 'vite.config.ts']

/** Builds the page into `web/dist`, unless nothing has changed since the last time. */
export async function buildPage(): Promise<void> {
  const built = join(root, 'web/dist/index.html')
  if (existsSync(built) && newest() < statSync(built).mtimeMs) return
  // Tests build it too, and whoever comes next would keep a slow page made for developers.
  const { NODE_ENV = 'production' } = process.env
  process.env.NODE_ENV = 'production'
  const next = join(root, 'dist/page')
  await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn', build: { outDir: next } })
  process.env.NODE_ENV = NODE_ENV
  replace(join(root, 'web/dist'), next)
}

/** In a moment, since people may be opening the page. */
function replace(directory: string, by: string): void {
  const old = `${by}-old`
  rmSync(old, { recursive: true, force: true })
  if (existsSync(directory)) renameSync(directory, old)
  renameSync(by, directory)
  rmSync(old, { recursive: true, force: true })
}

function newest(): number {
  const files = globSync(sources, { cwd: root }).filter((path) => !path.startsWith(join('web', 'dist')))
  return Math.max(...files.map((file) => statSync(join(root, file)).mtimeMs))
}

if (import.meta.main) await buildPage()
