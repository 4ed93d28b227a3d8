import { execFileSync, spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'

/** Creates a project that needs version 2 of a library from `source`. `run` installs it, and returns the exit status. */
function createProject(source: string) {
  const root = mkdtempSync(join(tmpdir(), 'tavro-run-'))
  const write = (file: string, content: object) => writeFileSync(join(root, file), JSON.stringify(content))
  const devDependencies = { library: source }
  cpSync(join(import.meta.dirname, 'run.mjs'), join(root, 'tools/run.mjs'))
  write('package.json', { devDependencies })
  write('package-lock.json', {
    lockfileVersion: 3,
    packages: { '': { devDependencies }, 'node_modules/library': { version: '2.0.0', resolved: source, dev: true } },
  })
  writeFileSync(join(root, '.npmrc'), '')
  const run = (variables?: Record<string, string>) => {
    const npm = { npm_config_cache: join(root, 'cache'), npm_config_fetch_retries: '0' }
    return spawnSync(process.execPath, [join(root, 'tools/run.mjs')], { env: { ...process.env, ...npm, ...variables } })
      .status
  }
  return { root, write, run, hasLibrary: () => existsSync(join(root, 'node_modules/library/package.json')) }
}

test('keeps the installed packages if newer ones cannot be downloaded', () => {
  const { root, write, run, hasLibrary } = createProject('http://127.0.0.1:9/library.tgz')
  mkdirSync(join(root, 'node_modules/library'), { recursive: true })
  write('node_modules/.package-lock.json', { packages: { 'node_modules/library': { version: '1.0.0' } } })
  write('node_modules/library/package.json', { name: 'library', version: '1.0.0' })
  expect(run()).not.toBe(0)
  expect(hasLibrary()).toBe(true)
})

test('installs the packages for building also on a production server', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tavro-library-'))
  mkdirSync(join(folder, 'package'))
  writeFileSync(join(folder, 'package/package.json'), JSON.stringify({ name: 'library', version: '2.0.0' }))
  execFileSync('tar', ['-czf', join(folder, 'library.tgz'), '-C', folder, 'package'])
  const { run, hasLibrary } = createProject(`file:${folder}/library.tgz`)
  run({ NODE_ENV: 'production' })
  expect(hasLibrary()).toBe(true)
})
