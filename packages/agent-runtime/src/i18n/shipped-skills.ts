import type { CatalogueEntry } from './catalog';

/**
 * Titles, taglines and descriptions of the skills that ship with the app. The Korean texts match those in the skills'
 * files.
 */
// biome-ignore format: one line per entry keeps the two languages side by side
export const shippedSkillTexts = {
  'shippedSkill.avatarVideo.title': { ko: '미래의 나 영상', en: 'My future self' },
  'shippedSkill.avatarVideo.tagline': { ko: '30초 진로 소개 영상 만들기', en: 'A 30-second video about a job' },
  'shippedSkill.avatarVideo.about': { ko: '어른이 된 미래의 내가 직업을 소개하는 20~30초 영상의 장면과 대사를 함께 쓰고 만듭니다.', en: 'Write and make a 20 to 30 second video of your grown-up self talking about your job.' },
  'shippedSkill.avatarVideo.whenToUse': { ko: '진로 소개 영상, 미래의 나 영상을 만들고 싶을 때', en: 'You want a video about a job or your future self' },

  'shippedSkill.cardNews.title': { ko: '카드뉴스', en: 'Story cards' },
  'shippedSkill.cardNews.tagline': { ko: '넘겨보는 카드로 요약하기', en: 'Sum it up on cards to swipe through' },
  'shippedSkill.cardNews.about': { ko: '긴 내용을 넘겨 보는 카드 다섯 장 안팎으로 줄이고, 그림 파일로 저장할 수 있는 페이지로 만듭니다.', en: 'Turns a long text into about five cards to swipe through. You can save them as pictures.' },
  'shippedSkill.cardNews.whenToUse': { ko: '카드뉴스, 요약 카드, 학급 안내나 캠페인 게시물을 만들 때', en: "You're making a summary, a notice for your class or a campaign post" },

  'shippedSkill.careerPortfolio.title': { ko: '진로 캠프', en: 'Career camp' },
  'shippedSkill.careerPortfolio.tagline': { ko: '5단계로 포트폴리오 완성', en: 'A portfolio in five steps' },
  'shippedSkill.careerPortfolio.about': { ko: '관심 찾기부터 직업 조사, 직접 해 보기, 기록, 발표까지 다섯 단계의 진로 활동을 하고 한 권으로 모읍니다.', en: 'Five steps, collected in one portfolio: find your interests, look into jobs, try things out, write them down and present them.' },
  'shippedSkill.careerPortfolio.whenToUse': { ko: '진로 수업이나 진로 캠프를 하거나, 여러 활동을 진로 포트폴리오로 묶고 싶을 때', en: 'You have a career lesson or camp, or want to bring several activities together' },

  'shippedSkill.careerStory.title': { ko: '진로 스토리', en: 'Career story' },
  'shippedSkill.careerStory.tagline': { ko: 'About Me와 진로 글 쓰기', en: 'Write an About Me and career texts' },
  'shippedSkill.careerStory.about': { ko: '학생의 실제 경험을 질문으로 끌어내 자기소개와 진로 글을 학생의 말투로 완성합니다.', en: "Asks about your real experiences and turns them into a text about you, in your own voice." },
  'shippedSkill.careerStory.whenToUse': { ko: '자기소개서, About Me, 진로 희망 사유, 동아리나 캠프 지원 글을 쓸 때', en: "You're writing an About Me, your reasons for a career choice, or an application to a club or camp" },

  'shippedSkill.dataInquiry.title': { ko: '데이터 탐구', en: 'Data inquiry' },
  'shippedSkill.dataInquiry.tagline': { ko: '표에서 그래프, 결론까지 직접', en: 'From a table to a chart and your own conclusion' },
  'shippedSkill.dataInquiry.about': { ko: '궁금한 것을 질문으로 바꾸고, 표를 정리해 그래프를 그리고, 데이터가 말해 주는 만큼만 결론을 씁니다.', en: "Turns what you're curious about into a question, tidies the table, draws the chart, and concludes only what the data shows." },
  'shippedSkill.dataInquiry.whenToUse': { ko: '설문이나 실험 결과, CSV·엑셀 표, 공공 데이터로 그래프나 탐구 보고서를 만들 때', en: "You're making a chart or report from a survey, an experiment, a CSV or Excel table, or public data" },

  'shippedSkill.image.title': { ko: '이미지 생성', en: 'Pictures' },
  'shippedSkill.image.tagline': { ko: '설명만 쓰면 그림이 나와요', en: 'Describe it and get a picture' },
  'shippedSkill.image.about': { ko: '그림·아이콘·로고·배경을 만들 때 원하는 결과가 나오도록 영어 프롬프트를 쓰고 비율과 품질을 고릅니다.', en: 'Helps you get the drawing, icon, logo or background you want, with the right prompt, shape and quality.' },
  'shippedSkill.image.whenToUse': { ko: '그림을 만들기 전, 또는 만든 그림이 마음에 들지 않아 다시 만들 때', en: "You want a picture, or don't like one and want it made again" },

  'shippedSkill.portfolioWeb.title': { ko: '웹 포트폴리오', en: 'Web portfolio' },
  'shippedSkill.portfolioWeb.tagline': { ko: '결과물을 한 장 웹으로', en: 'Your work on one web page' },
  'shippedSkill.portfolioWeb.about': { ko: '만든 것들을 골라 소개 글과 함께 한 장짜리 웹 포트폴리오로 만듭니다.', en: "Picks from what you've made and puts it on one web page, with a text about you." },
  'shippedSkill.portfolioWeb.whenToUse': { ko: '작품, 활동, 프로젝트를 한 주소로 보여 주고 싶을 때', en: 'You want to show your work, activities and projects with one link' },

  'shippedSkill.ppt.title': { ko: '발표자료', en: 'Slides' },
  'shippedSkill.ppt.tagline': { ko: '주제만 정하면 .pptx 완성', en: 'Choose a topic and get a .pptx' },
  'shippedSkill.ppt.about': { ko: '주제를 이야기 흐름으로 정리하고, 발표 메모까지 들어간 파워포인트(.pptx) 파일을 만듭니다.', en: 'Turns your topic into a story and makes a PowerPoint file (.pptx), with notes for your talk.' },
  'shippedSkill.ppt.whenToUse': { ko: '발표 자료, 슬라이드, PPT, 수행평가 발표를 준비할 때', en: "You're preparing a talk, slides or a graded presentation" },

  'shippedSkill.zoltPlatform.title': { ko: 'AI 기능 연결', en: 'AI features' },
  'shippedSkill.zoltPlatform.tagline': { ko: '내 앱에 챗봇·저장 기능 붙이기', en: 'Give your app a chatbot or saved data' },
  'shippedSkill.zoltPlatform.about': { ko: '웹 앱에 AI 챗봇, AI 그림, 이미지 검색, 데이터 저장 기능을 붙이고 공개 주소로 배포합니다.', en: 'Adds an AI chatbot, AI pictures, image search and saved data to your web app, and puts it online with a public link.' },
  'shippedSkill.zoltPlatform.whenToUse': { ko: '앱에 AI 답변이나 챗봇, 점수판·방명록처럼 저장되는 데이터, 이미지 검색이 필요할 때, 또는 만든 것을 다른 사람에게 공개하고 싶을 때', en: 'Your app needs AI answers, image search or saved data, such as high scores or a guest book, or you want others to see it' },

  'shippedSkill.zoltProject.title': { ko: 'Zolt 프로젝트', en: 'Zolt project' },
  'shippedSkill.zoltProject.tagline': { ko: '문제정의부터 Product까지', en: 'From a problem to a product' },
  'shippedSkill.zoltProject.about': { ko: '생활 속 불편에서 문제를 정하고, 아이디어를 고르고, 작게 만들어 써 보게 한 뒤 고쳐서 내놓기까지 이끕니다.', en: 'Starts from something that bothers you in daily life, then helps you choose an idea, build a small version, have others try it, and improve it.' },
  'shippedSkill.zoltProject.whenToUse': { ko: '무엇을 만들지 아직 모를 때, 수업이나 대회에서 문제 해결 프로젝트를 처음부터 할 때', en: "You don't know yet what to make, or you're starting a project for a class or a contest" },
} satisfies Record<string, CatalogueEntry>;
