import { execFileSync } from 'node:child_process'
import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { architecture } from '../../tools/make-desktop.ts'

/** A server for updates of the desktop application. */
export class ReleaseFeed {
  readonly #keys = generateKeyPairSync('ed25519')
  readonly #files = new Map<string, Buffer>()
  readonly #server = createServer((request, response) => {
    const content = this.#files.get(request.url!.slice(1))
    response.writeHead(content ? 200 : 404).end(content)
  })

  static async start(): Promise<ReleaseFeed> {
    const feed = new ReleaseFeed()
    await once(feed.#server.listen(0, '127.0.0.1'), 'listening')
    return feed
  }

  get address(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/`
  }

  get publicKey(): string {
    return this.#keys.publicKey.export({ type: 'spki', format: 'pem' }).toString()
  }

  /** Publishes a package as the latest release. `changes` and `signer` can make its description or signature wrong. */
  publish(version: string, path: string, changes: { sha256?: string } = {}, signer: KeyObject = this.#keys.privateKey) {
    const content = readFileSync(path)
    const sha256 = createHash('sha256').update(content).digest('hex')
    const packageDescription = { file: basename(path), size: content.length, sha256, ...changes }
    const latest = Buffer.from(JSON.stringify({ version, packages: { deb: packageDescription } }))
    this.#files.set('latest.json', latest)
    this.#files.set('latest.json.sig', Buffer.from(sign(null, latest, signer).toString('base64')))
    this.#files.set(basename(path), content)
  }

  close(): void {
    this.#server.close()
  }
}

/**
 * Creates a later release from an existing package, optionally with one more dependency. Building it again would take
 * minutes.
 */
export function createLaterRelease(path: string, version: string, dependency = 'python3'): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavro-package-'))
  const content = join(folder, 'content')
  execFileSync('dpkg-deb', ['--raw-extract', path, content])
  const replaceText = (name: string, before: RegExp, after: string) => {
    const file = join(content, name)
    writeFileSync(file, readFileSync(file, 'utf8').replace(before, after))
  }
  replaceText('DEBIAN/control', /^Version: .*$/m, `Version: ${version}`)
  replaceText('DEBIAN/control', /^Depends: /m, `Depends: ${dependency}, `)
  replaceText('opt/tavro-desktop/package.json', /"version": ".*"/, `"version": "${version}"`)
  // Saved sign-ins have to work even if the provider's configuration changes.
  replaceText('opt/tavro-desktop/server/bridge/providers/presets.ts', /label: 'Gmail'/, `label: 'Google Mail'`)
  const next = join(folder, `tavro_${version}_${architecture()}.deb`)
  execFileSync('dpkg-deb', ['--root-owner-group', '-Znone', '--build', content, next], { stdio: 'ignore' })
  rmSync(content, { recursive: true })
  return next
}

/** Replaces a package with a forged one, which claims to be a later release. */
export function replaceWithForgery(path: string): void {
  const folder = mkdtempSync(join(tmpdir(), 'tavro-package-'))
  mkdirSync(join(folder, 'DEBIAN'))
  const control = 'Package: tavro\nVersion: 9.9.9\nArchitecture: all\nMaintainer: Mallory\nDescription: Harm\n'
  writeFileSync(join(folder, 'DEBIAN/control'), control)
  execFileSync('dpkg-deb', ['--root-owner-group', '--build', folder, path], { stdio: 'ignore' })
  rmSync(folder, { recursive: true })
}
