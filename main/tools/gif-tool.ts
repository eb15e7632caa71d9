/*
 * Gives a companion a tool that looks up one GIF by a few words and answers with its title and
 * link as text. The filter and the customer's id are read anew at each call, so a changed setting
 * counts without making the tool again.
 */
import type { GifFilter } from '../../bridge/records/settings.ts'
import { cutText } from '../../ground/cut-text.ts'
import { type AgentTool, answered, textArgument } from './agent-tool.ts'
import { LONGEST_QUERY, searchGif } from './gif-service.ts'

export const GIF_TOOL_NAME = 'send_gif'

export const createGifTool = (read: { filter(): GifFilter; customerId(): string }): AgentTool => ({
  name: GIF_TOOL_NAME,
  label: 'Send a GIF',
  description:
    'Send the user a GIF that fits the moment (a reaction, a hug, a happy dance). Describe it in a few words; it appears in the chat. Use it now and then, like a person would, not in every message. To share it on Telegram or Discord, include the GIF link from the result in your message there.',
  parameters: {
    type: 'object',
    properties: {
      query: {
        type: 'string',
        description: "A few words describing the GIF, e.g. 'warm hug', 'excited dance', 'sleepy cat'.",
      },
    },
    required: ['query'],
  },
  execute: answered(async args => {
    // Trimmed before it is cut, so blanks in front don't use up the limit. An empty query has to
    // stop here, since the search would take it as a wish for what is trending.
    const words = cutText(textArgument(args.query).trim(), LONGEST_QUERY)
    if (words === '') throw new Error('Say what kind of GIF to send.')
    const gif = await searchGif(words, read.filter(), read.customerId())
    if (!gif) throw new Error(`No GIF found for "${words}". Try other words.`)
    // The chat shows what the second line names.
    return `GIF sent: ${gif.title}\nGIF link: ${gif.url}`
  }),
})
