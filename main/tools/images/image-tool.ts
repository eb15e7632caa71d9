/*
 * Turns a companion's request into an image job, and the job's outcome into the text of the
 * answer. The prompt and the engine are checked before `jobs.imageFor` is called, because a job
 * may cost the person money. Whatever is thrown on the way becomes a failed answer through
 * `answered`.
 */
import { cutText } from '../../../ground/cut-text.ts'
import { type AgentTool, answered, textArgument } from '../agent-tool.ts'
import type { ImageJobs } from './image-jobs.ts'

const IMAGE_TOOL_NAME = 'generate_image'
const LONGEST_PROMPT = 4000
const IMAGES_OFF = "Image generation is turned off in Tallowmere's settings, so no image was made."

/** Stopping the reply doesn't stop the picture, which is paid for by then. */
export const createImageTool = (jobs: ImageJobs, chosenEngine: () => string, isLive: () => boolean): AgentTool => ({
  name: IMAGE_TOOL_NAME,
  label: 'Make an image',
  description:
    "Make one image from a description and show it to the user in the chat. Describe the subject, style, mood and composition in detail. It takes a minute or two and uses the user's image allowance, so make one at a time and only when it's wanted. If an earlier attempt was interrupted, calling again with the same prompt returns the finished image without making a new one.",
  parameters: {
    type: 'object',
    properties: { prompt: { type: 'string', description: 'A detailed description of the image.' } },
    required: ['prompt'],
  },
  execute: answered(async args => {
    // Prompts that differ only in outer spaces or after the limit become the same text, and so can
    // share one picture.
    const prompt = cutText(textArgument(args.prompt).trim(), LONGEST_PROMPT)
    if (prompt === '') throw new Error('Describe the image to make.')
    // Asked at each call, since the setting can change after the tool was handed out.
    const engine = chosenEngine()
    if (engine !== 'codex' && engine !== 'grok') throw new Error(IMAGES_OFF)
    // `isLive` is passed as a function because the reply may end while the picture is being made.
    const { path, reused } = await jobs.imageFor(engine, prompt, isLive)
    const saved = `Image saved as: ${path}`
    return reused ? `This image was already made for this request; no new image was generated.\n${saved}` : saved
  }),
})
