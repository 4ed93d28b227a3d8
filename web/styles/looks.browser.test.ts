import { expect, test } from 'vitest'
import { WORKSPACE_STYLES } from '../ui/workspace-styles.ts'
import './index.css'

const WORDS = ['ink', 'ink-soft', 'ink-muted', 'accent-text']
const SIGNALS = ['danger', 'warning', 'success']
const LINES = ['field-line', 'focus']
const COLOR = /(?:oklch|oklab|rgba?|color)\([^()]+\)/g

const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!

/** The colours that a role can show: one, or the stops of its gradients. */
function colorsOf(role: string): string[] {
  const probe = document.body.appendChild(document.createElement('i'))
  probe.style.background = `var(--${role})`
  const { backgroundColor, backgroundImage } = getComputedStyle(probe)
  probe.remove()
  const stops = backgroundImage.match(COLOR) ?? []
  return stops.length ? stops : [backgroundColor]
}

/** Paints the layers over each other, as the page does, and gives the luminance of what is seen. */
function luminance(layers: string[]): number {
  canvas.clearRect(0, 0, 1, 1)
  for (const layer of layers) {
    canvas.fillStyle = layer
    canvas.fillRect(0, 0, 1, 1)
  }
  const [red, green, blue] = [...canvas.getImageData(0, 0, 1, 1).data].map((byte) => {
    const value = byte / 255
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}

function contrast(word: string, ground: string[]): number {
  const [dark, light] = [luminance(ground), luminance([...ground, word])].sort((a, b) => a - b)
  return (light! + 0.05) / (dark! + 0.05)
}

/** Each colour of the roles on each of the grounds. */
function over(grounds: string[][], ...roles: string[]): string[][] {
  return grounds.flatMap((layers) => roles.flatMap(colorsOf).map((color) => [...layers, color]))
}

test.each(WORKSPACE_STYLES)('%s can be read everywhere', (look) => {
  document.body.dataset.concept = look
  const [ground] = colorsOf('ground')
  const room = colorsOf('backdrop').map((light) => [ground!, light])
  const panels = over(room, 'panel', 'page')
  const rows = [...over(room, 'row-selected'), ...over(panels, 'row-selected', 'row-hover', 'control')]
  const cards = ['surface', 'raised', 'sunken'].map((role) => [ground!, ...colorsOf(role)])
  const fields = ['surface', 'field'].map((role) => colorsOf(role))
  const fills = ['accent', 'primary', 'primary-hover'].flatMap(colorsOf)

  const pairs: [string[], number, string[][]][] = [
    [WORDS, 4.5, [...room, ...panels, ...rows, ...cards]],
    [SIGNALS, 4.5, [...panels, ...cards]],
    [['accent-ink'], 4.5, fills.map((fill) => [fill])],
    [LINES, 3, [...panels, ...fields]],
  ]
  const faint = pairs.flatMap(([roles, least, grounds]) =>
    roles.flatMap((role) => {
      const color = colorsOf(role)[0]!
      const worst = Math.min(...grounds.map((layers) => contrast(color, layers)))
      return worst < least ? [`${role}: ${worst.toFixed(2)}`] : []
    }),
  )
  expect(faint).toEqual([])
})
