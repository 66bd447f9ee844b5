import { answerQuestions } from '../engine-process.ts';

answerQuestions(async () => null);
