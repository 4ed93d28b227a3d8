import { spawnSync } from 'node:child_process'
import { chromiumPath } from './chromium.ts'

const STEPS: [name: string, command: string, ...args: string[]][] = [
  ['Format and lint', 'biome', 'check', '--error-on-warnings'],
  ['Layers', 'node', 'tools/layers.ts'],
  ['Types', 'tsc'],
  ['Units', 'vitest', 'run'],
  ['Page', 'node', 'tools/build.ts'],
  ['Whole system', 'playwright', 'test'],
]

if (!chromiumPath()) installChromium()

for (const [name, command, ...args] of STEPS) {
  console.log(`\n── ${name}`)
  const { status } = spawnSync(command, args, { stdio: 'inherit' })
  if (status !== 0) {
    console.log(`\n${name}: failed`)
    process.exit(status ?? 1)
  }
}
console.log('\nEverything passed.')

function installChromium(): void {
  console.log('Installing Chromium …')
  const { status } = spawnSync('sh', ['tools/apt-install.sh', 'chromium'], { stdio: 'inherit' })
  if (status !== 0 || !chromiumPath()) {
    console.error('The tests need Chromium. Install it and add it to your PATH.')
    process.exit(1)
  }
}
