/*
 * Checks that a plain text gets the raised and lowered digits of its HTML, while its spaces and
 * the list numbers, which the HTML lacks, stay as they were.
 */
import { expect, test } from 'vitest'
import { withRaisedDigits } from './paste-raised-digits.ts'

test('raises the digits that another program shows raised, but copies as ordinary ones', () => {
  const html = `<style>p { color: red }</style><h2>Area of the pond: 20 m<sup>2</sup></h2>
    <ol><li><p>Solve 3x<sup>2</sup>\n − 7 = 2</p><li><p>10<sup>n</sup> + 2 H<sub>2</sub>O</p></ol><p>2 x 2</p>`
  const plain = 'Area of the pond: 20 m2\n    1. Solve 3x2 − 7 = 2\n    2. 10n + 2 H2O\n2 x 2'
  const raised = 'Area of the pond: 20 m²\n    1. Solve 3x² − 7 = 2\n    2. 10ⁿ + 2 H₂O\n2 x 2'
  expect(withRaisedDigits(plain, html)).toBe(raised)
})
