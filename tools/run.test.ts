import { spawnSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'

test('keeps the installed packages if newer ones cannot be downloaded', () => {
  const root = mkdtempSync(join(tmpdir(), 'tavro-run-'))
  const write = (file: string, content: object) => writeFileSync(join(root, file), JSON.stringify(content))
  const lock = (version: string) => ({
    lockfileVersion: 3,
    packages: {
      '': { dependencies: { library: '*' } },
      'node_modules/library': { version, resolved: 'http://127.0.0.1:9/library.tgz' },
    },
  })
  cpSync(join(import.meta.dirname, 'run.mjs'), join(root, 'tools/run.mjs'))
  mkdirSync(join(root, 'node_modules/library'), { recursive: true })
  write('package.json', { dependencies: { library: '*' } })
  write('package-lock.json', lock('2.0.0'))
  writeFileSync(join(root, '.npmrc'), '')
  write('node_modules/.package-lock.json', lock('1.0.0'))
  write('node_modules/library/package.json', { name: 'library', version: '1.0.0' })
  const env = { ...process.env, npm_config_cache: join(root, 'cache'), npm_config_fetch_retries: '0' }
  expect(spawnSync(process.execPath, [join(root, 'tools/run.mjs')], { env }).status).not.toBe(0)
  expect(existsSync(join(root, 'node_modules/library/package.json'))).toBe(true)
})
