/*
 * Measures the contrast of the colors in each workspace style. Custom properties are resolved by
 * the browser, stacked into lists of layers from bottom to top, and painted on a canvas of one
 * pixel to get their luminance. Each text or line color is then compared with the grounds it may
 * appear on, and the worst ratio counts.
 */
import { expect, test } from 'vitest'
import { WORKSPACE_STYLES } from '../ui/workspace-styles.ts'
import './index.css'

const TEXT_ROLES = ['ink', 'ink-soft', 'ink-muted', 'accent-text']
const SIGNAL_ROLES = ['danger', 'warning', 'success']
const LINE_ROLES = ['field-line', 'focus']
/**
 * Matches color functions without nested parentheses, so it finds the stops inside a computed
 * gradient but not the gradient itself.
 */
const COLOR = /(?:oklch|oklab|rgba?|color)\([^()]+\)/g

const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true })!

/** Returns the colors of a custom property: a single one, or the stops of its gradients. */
function colorsOf(role: string): string[] {
  const probe = document.body.appendChild(document.createElement('i'))
  probe.style.background = `var(--${role})`
  const { backgroundColor, backgroundImage } = getComputedStyle(probe)
  probe.remove()
  const stops = backgroundImage.match(COLOR) ?? []
  // Without a gradient, the computed image contains no colors, and the plain background color is
  // used.
  return stops.length ? stops : [backgroundColor]
}

/** Paints the layers on top of each other like the browser does, and returns the luminance of the result. */
function luminance(layers: string[]): number {
  // Removes the previous result, which would otherwise show through translucent layers.
  canvas.clearRect(0, 0, 1, 1)
  for (const layer of layers) {
    canvas.fillStyle = layer
    canvas.fillRect(0, 0, 1, 1)
  }
  const [red, green, blue] = [...canvas.getImageData(0, 0, 1, 1).data].map((byte) => {
    const value = byte / 255
    // Converts an sRGB channel to linear light, which the weights below require.
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!
}

function contrast(text: string, ground: string[]): number {
  // The text is painted over its ground, so a translucent text color is blended first. Sorting
  // makes the order of light and dark irrelevant: black on white and white on black both give 1.05
  // / 0.05 = 21.
  const [dark, light] = [luminance(ground), luminance([...ground, text])].sort((a, b) => a - b)
  return (light! + 0.05) / (dark! + 0.05)
}

/** Combines each background with each color of the roles. */
function combine(grounds: string[][], ...roles: string[]): string[][] {
  // Two grounds and two roles with one color each give four stacks. A gradient adds one stack for
  // each of its stops.
  return grounds.flatMap((layers) => roles.flatMap(colorsOf).map((color) => [...layers, color]))
}

test.each(WORKSPACE_STYLES)('all text in the style %s has enough contrast', (look) => {
  // Has to happen before any color is read, because the properties depend on the selected style.
  document.body.dataset.concept = look
  const [ground] = colorsOf('ground')
  const backdrops = colorsOf('backdrop').map((light) => [ground!, light])
  const panels = combine(backdrops, 'panel', 'page')
  const rows = [...combine(backdrops, 'row-selected'), ...combine(panels, 'row-selected', 'row-hover', 'control')]
  const cards = ['surface', 'raised', 'sunken'].map((role) => [ground!, ...colorsOf(role)])
  const fields = ['surface', 'field'].map((role) => colorsOf(role))
  const fills = ['accent', 'primary', 'primary-hover'].flatMap(colorsOf)

  // Each entry has the roles, their minimum ratio and their grounds. Text needs 4.5, while lines
  // and focus rings need only 3, as in WCAG.
  const pairs: [string[], number, string[][]][] = [
    [TEXT_ROLES, 4.5, [...backdrops, ...panels, ...rows, ...cards]],
    [SIGNAL_ROLES, 4.5, [...panels, ...cards]],
    [['accent-ink'], 4.5, fills.map((fill) => [fill])],
    [LINE_ROLES, 3, [...panels, ...fields]],
  ]
  const lowContrast = pairs.flatMap(([roles, minimum, grounds]) =>
    roles.flatMap((role) => {
      const color = colorsOf(role)[0]!
      const worst = Math.min(...grounds.map((layers) => contrast(color, layers)))
      // Failures are collected, so that one run reports each role that is too weak, with its
      // ratio.
      return worst < minimum ? [`${role}: ${worst.toFixed(2)}`] : []
    }),
  )
  expect(lowContrast).toEqual([])
})
