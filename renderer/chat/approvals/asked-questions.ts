import '../../store/rules-without-eval.ts'
import { z } from 'zod'
import type { ApprovalRequest } from '../../../bridge/records/chat.ts'
import type { ShownQuestion } from './question-form.tsx'

const optionalText = z.string().optional().catch(undefined)

const questions = z.array(
  z.object({
    question: z.string().min(1),
    header: optionalText,
    options: z
      .array(z.object({ label: z.string().min(1), description: optionalText }))
      .optional()
      .catch(undefined),
    multiSelect: z.boolean().optional().catch(undefined),
  }),
)

/** The questions that a request puts to the person; nothing when it asks for a tool. */
export const askedQuestions = ({ toolName, input }: ApprovalRequest): ShownQuestion[] | undefined =>
  toolName === 'AskUserQuestion' ? questions.safeParse(input.questions).data : undefined
