/*
 * Checks that the browser makes letters bolder by itself when the font only has a regular weight,
 * by comparing pictures of the same text in both weights.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import regularFont from './inter-latin-extended-a.woff2?url'
import './index.css'

test('bold text looks bold if its font has no bold letters, as with Japanese on Linux', async () => {
  // Only weight 400 is registered, so the bold weight of `strong` has no letters of its own.
  document.fonts.add(await new FontFace('Regular', `url(${regularFont})`, { weight: '400' }).load())
  const text = document.body.appendChild(document.createElement('strong'))
  text.style.fontFamily = 'Regular'
  text.textContent = 'ŁŹĘĆ'
  const takePicture = () => page.screenshot({ element: text, save: false })
  const bold = await takePicture()
  text.style.fontWeight = '400'
  expect(await takePicture()).not.toBe(bold)
  text.remove()
})
