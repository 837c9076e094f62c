export default {
  download: '下载',
  upload: '上传',
  suMessage: '下载完成',
  errMessage: '暂无下载任务',
  errUploadMessage: '暂无上传任务',
  closeModal: '收起',
  speed: '速度',
  target: '目标',
  close: {
    tit: '取消任务',
    txt: '取消后将终止下载任务',
  },
} as const;
